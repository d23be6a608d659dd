#include "kzn/kznfile/originals.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznfile/filelookup.h"
#include "kzn/kznfile/lazyfile.h"
#include "platform/core/caught.h"
#include "platform/observe/log.h"
#include "platform/store/filemark.h"
#include "platform/threads/thread.h"

#include <algorithm>
#include <map>
#include <set>

namespace {

std::string getHost(const std::string &place)
{
    return place.starts_with("//") ? place.substr(2, place.find('/', 2) - 2) : std::string();
}

struct SilentHosts
{
    Mutex lock;
    std::set<std::string> names GUARDED_BY(lock);
};
SilentHosts &silentHosts = *new SilentHosts; // never destroyed, because an answer may come while the process ends

/// The questions to one machine. It may answer when nobody waits any more.
class Question final : public Thread
{
public:
    explicit Question(std::string host) : Thread("AskForFiles", reused), host(std::move(host)) {}

    void add(const SourcePlace &place, size_t number)
    {
        places.push_back(place);
        numbers.push_back(number);
        answers.emplace_back();
    }
    int run() override
    {
        for (size_t i = 0; i < places.size(); ++i)
            answers[i] = look(places[i]);
        LockScope block(silentHosts.lock);
        hasEnded = true;
        silentHosts.names.erase(host);
        return 0;
    }
    void await(const ElapsedTimer &sinceStart, std::vector<FileStamp> &found)
    {
        constexpr unsigned msForEach = 10;
        const uint64_t limit = kestroveLookupTimeout + uint64_t(msForEach) * places.size();
        const uint64_t elapsed = sinceStart.elapsedMs();
        if (join(unsigned(limit - std::min(elapsed, limit)))) {
            for (size_t i = 0; i < answers.size(); ++i)
                found[numbers[i]] = answers[i];
            return;
        }
        LockScope block(silentHosts.lock);
        if (hasEnded)
            return;
        silentHosts.names.insert(host);
        logOperatorWarning("%s did not say in time whether its files were replaced", host.c_str());
    }

private:
    static FileStamp look(const SourcePlace &place)
    {
        try {
            FileStamp present;
            if (!place.isPeer)
                return Owned<IFile>(createFileObject(place.name.c_str()))->getStamp();
            return isCopy(place.name.c_str(), present) ? FileStamp() : present;
        } catch (...) {
            const Owned<IException> failure(takeCaught());
            logException(MCoperatorError, failure.get(), "While looking at %s", place.name.c_str());
            lookAgainLater(); // the copies may be old
            return {};
        }
    }

    const std::string host;
    SourcePlaces places;
    std::vector<size_t> numbers; // positions in the list of the caller
    std::vector<FileStamp> answers;
    bool hasEnded GUARDED_BY(silentHosts.lock) = false;
};

} // namespace

bool isSilent(const char *place)
{
    LockScope block(silentHosts.lock);
    return silentHosts.names.count(getHost(place));
}

std::vector<FileStamp> findOriginals(const SourcePlaces &places)
{
    std::map<std::string, Owned<Question>> questions;
    for (size_t i = 0; i < places.size(); ++i) {
        if (isSilent(places[i].name.c_str()))
            continue;
        const std::string host = getHost(places[i].name);
        Owned<Question> &question = questions[host];
        if (!question)
            question.take(new Question(host));
        question->add(places[i], i);
    }
    const ElapsedTimer timer;
    for (auto &[host, question] : questions)
        question->start();
    std::vector<FileStamp> found(places.size());
    for (auto &[host, question] : questions)
        question->await(timer, found);
    return found;
}

void lookAtOriginalsOf(const std::vector<Owned<CQuirnLazyFileIO>> &files)
{
    SourcePlaces places;
    std::vector<CQuirnLazyFileIO *> askers; // the part that asks, for each place
    for (const Owned<CQuirnLazyFileIO> &file : files)
        if (file->isFollowing()) {
            places.insert(places.end(), file->queryPlaces().begin(), file->queryPlaces().end());
            askers.resize(places.size(), file.get());
        }
    const std::vector<FileStamp> found = findOriginals(places);
    const CQuirnLazyFileIO *told = nullptr;
    for (size_t i = 0; i < places.size(); ++i)
        if (found[i].exists() && askers[i] != told) { // the first answer for a part decides
            askers[i]->noteOriginal(found[i]);
            told = askers[i];
        }
}
