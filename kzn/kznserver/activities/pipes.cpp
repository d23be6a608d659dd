#include "platform/formats/pipes.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kznserver/activities.h"
#include "kzn/kznserver/groups.h"
#include "kzn/kznserver/internalsink.h"
#include "kzn/kznserver/pieces.h"
#include "kzn/kznserver/recordpuller.h"
#include "platform/core/caught.h"
#include "platform/runtime/activities/call.h"
#include "platform/runtime/serialize.h"
#include "platform/runtime/steperror.h"
#include "platform/threads/childprocess.h"
#include "platform/threads/semaphore.h"
#include "platform/workunit/workunit.h"

// Activities that run programs: one reads a program's rows, one writes rows to a program, and one does both. One
// program runs for the whole input, or one after another for each row.

namespace {

// ---- A program ---------------------------------------------------------------------------------------------------

/// A running program. Each thread that uses it has its own reference.
class Program : public CInterface
{
public:
    Program(const char *command, std::function<void()> check)
        : command(command), process(createPipeProcess(allowedPipePrograms.text(), std::move(check)))
    {
    }

    /// Starts the program. If that fails, it is reported, and checkExit fails later with the exit code.
    void start(bool hasInput, bool hasOutput)
    {
        constexpr unsigned errorBufferSize = 0x10000;
        hasStarted = process->run(nullptr, command.get(), ".", hasInput, hasOutput, true, errorBufferSize);
        if (!hasStarted)
            logUserWarning(errorPipeProgram, "Could not run pipe process %s", command.get());
    }
    void checkExit(unsigned pipeFlags)
    {
        unsigned exitCode = process->wait();
        if (exitCode && !(pipeFlags & VPFnofail))
            throwFailure(exitCode);
    }
    /// Call this after another failure: if the program has failed as well, its failure explains the other one.
    void checkExitAfterFailure(unsigned pipeFlags)
    {
        constexpr unsigned graceMs = 1000;
        if (process->endsWithin(graceMs))
            checkExit(pipeFlags);
    }

    const StringAttr command;
    const Owned<IPipeProcess> process;

private:
    bool hasStarted = false;

    [[noreturn]] void throwFailure(unsigned exitCode)
    {
        if (!hasStarted)
            throwErrorf(errorPipeProgram,
                        "Pipe process %s returned error %u: not started. Is it in allowedPipePrograms?", command.get(),
                        exitCode);
        char text[512];
        size_t length = process->hasError() ? process->readError(sizeof(text), text) : 0;
        StringBuffer errors;
        if (length && length != ~size_t(0))
            errors.append(", stderr: '").append(length, text).append('\'');
        throwErrorf(errorPipeProgram, "Pipe process %s returned error %u%s", command.get(), exitCode, errors.text());
    }
};

/// Base of these activities. It runs one program at a time, and `stop` ends it.
template <class Base, class Helper> class PipeActivity : public Base
{
public:
    using Base::Base;

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        stopping = false;
        Base::doStart(parentExtractSize, parentExtract, paused);
    }
    Linked<Program> startProgram(char *takenCommand, bool hasInput, bool hasOutput)
    {
        RtlText command(takenCommand);
        Linked<Program> started;
        started.take(new Program(command ? command.get() : "", [this] { this->checkAbort(); }));
        LockScope block(programCrit);
        if (stopping)
            throw createInterruptedSemaphoreException();
        started->start(hasInput, hasOutput);
        running = started;
        return started;
    }
    /// Ends the program, and prevents that another one is started in this run.
    void endProgram()
    {
        LockScope block(programCrit);
        stopping = true;
        if (running)
            running->process->abort();
        running.clear();
    }

    Helper &helper = this->template helperOf<Helper>();
    std::atomic<bool> stopping{false};

private:
    Mutex programCrit; // held while a program is being started
    Linked<Program> running GUARDED_BY(programCrit);
};

// ---- Reading from a program --------------------------------------------------------------------------------------

/// Base of the activities that return the rows of a program.
template <class Helper> class PipeReader : public PipeActivity<CQuirnServerActivity, Helper>
{
public:
    using PipeActivity<CQuirnServerActivity, Helper>::PipeActivity;

    void stop() override
    {
        this->endProgram();
        detachProgram();
        CQuirnServerActivity::stop();
    }

protected:
    bool needsAllocator() const override { return true; }
    QuirnSourceCharacteristics getActivityCharacteristics() const override
    {
        return QuirnSourceCharacteristics::hasRowLatency;
    }
    void createReader()
    {
        if (reader)
            return;
        deserializer.take(this->rowAllocator->createDiskDeserializer(this->queryCodeContext()));
        reader.take(createReadRowStream(this->rowAllocator.get(), deserializer.get(),
                                        this->helper.queryXmlTransformer(), this->helper.queryCsvTransformer(),
                                        RtlText(this->helper.getIteratorPath()).get(), this->helper.getPipeFlags()));
    }
    void attachProgram(Program &started)
    {
        program.set(&started);
        Owned<ISimpleReadStream> output(started.process->getOutput());
        reader->attach(output.get());
    }
    void detachProgram()
    {
        if (reader)
            reader->attach(nullptr);
        program.clear();
    }
    /// Returns null if the program has ended without a failure.
    const void *readRow()
    {
        const void *row = nullptr;
        try {
            row = this->wrapped([&] { return reader->nextRow(); });
        } catch (IException *e) {
            Owned<IException> failure(e);
            program->checkExitAfterFailure(this->helper.getPipeFlags());
            throw failure.detach();
        }
        if (row) {
            ++this->processed;
            return row;
        }
        program->checkExit(this->helper.getPipeFlags());
        detachProgram();
        return nullptr;
    }

    Linked<Program> program; // the program that is being read

private:
    Owned<IOutputRowDeserializer> deserializer;
    Owned<IReadRowStream> reader;
};

class CQuirnServerPipeReadActivity : public SourceActivity<PipeReader<IHVundPipeReadArg>>
{
public:
    using SourceActivity::SourceActivity;

    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        return program ? readRow() : nullptr;
    }

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        PipeReader::doStart(parentExtractSize, parentExtract, paused);
        createReader();
        attachProgram(*startProgram(helper.getCommandLine(), false, true));
    }
};

// ---- Writing to a program ----------------------------------------------------------------------------------------

/// Writes rows to programs. Only one thread may use it.
class ProgramFeeder
{
public:
    void create(IHVundPipeInputExtra &helper, unsigned pipeFlags, IOutputMetaData *inputMeta, ICodeContext *codeContext,
                unsigned activityId)
    {
        if (writer)
            return;
        serializer.take(inputMeta->createDiskSerializer(codeContext, activityId));
        writer.take(
            createPipeWriteXformHelper(pipeFlags, helper.queryXmlOutput(), helper.queryCsvOutput(), serializer.get()));
    }
    void begin(Program &program)
    {
        writer->ready();
        writer->writeHeader(program.process.get());
    }
    void write(const quirnmem::OwnedRow &row, Program &program) { writer->writeRow(row.get(), program.process.get()); }
    void end(Program &program)
    {
        writer->writeFooter(program.process.get());
        program.process->closeInput();
    }

private:
    Owned<IOutputRowSerializer> serializer;
    Owned<IPipeWriteXformHelper> writer;
};

/// Writes the input to the programs on a separate thread, while the consumer reads their output.
class CQuirnServerPipeThroughActivity : public PipeReader<IHVundPipeThroughArg>
{
public:
    using PipeReader::PipeReader;

    void stop() override
    {
        endProgram();
        drained.interrupt();
        puller.giveUp();
        puller.join();
        offered.clear();
        PipeReader::stop();
    }
    const void *nextRow() override
    {
        ActivityTimer timer(activityStats, timeActivities);
        while (program || takeProgram()) {
            if (const void *row = readRow()) {
                hasRows = true;
                return row;
            }
            drained.signal();
            if (std::exchange(hasRows, false) && isGroupEach)
                return nullptr;
        }
        return nullptr;
    }

protected:
    void doStart(unsigned parentExtractSize, const byte *parentExtract, bool paused) override
    {
        hasRows = false;
        hasEnded = false;
        inputFailure.clear();
        ready.reinitialise(0);
        drained.reinitialise(0);
        PipeReader::doStart(parentExtractSize, parentExtract, paused);
        isForEachRow = helper.recreateEachRow();
        isGroupEach = helper.getPipeFlags() & VPFgroupeachrow;
        createReader();
        feeder.create(helper, helper.getPipeFlags(), input->queryOutputMeta(), queryCodeContext(), activityId);
        if (!isForEachRow) {
            offered = startProgram(helper.getCommandLine(), true, true);
            attachProgram(*offered);
        }
        StringBuffer prefix("[");
        puller.start(ctx->getLogPrefix(prefix).append("] ").text(), true);
    }

private:
    class Puller : public RestartableThread
    {
    public:
        explicit Puller(CQuirnServerPipeThroughActivity &activity) : RestartableThread("PipePuller"), activity(activity)
        {
        }
        int run() override
        {
            activity.feedPrograms();
            return 0;
        }

    private:
        CQuirnServerPipeThroughActivity &activity;
    };

    /// Takes the next program. Returns false at the end of the input. If the input has failed, this throws the failure,
    /// so that the consumer first gets the rows that the programs made before it.
    bool takeProgram()
    {
        if (isForEachRow && !hasEnded)
            waitFor(ready);
        LockScope block(crit);
        if (isForEachRow && offered) {
            attachProgram(*offered);
            offered.clear();
            return true;
        }
        hasEnded = true;
        if (inputFailure)
            throw inputFailure.getLink();
        return false;
    }
    void waitFor(InterruptableSemaphore &semaphore)
    {
        constexpr unsigned checkEveryMs = 500;
        while (!semaphore.wait(checkEveryMs))
            checkAbort();
    }

    // ---- On the puller's thread

    void feedPrograms()
    {
        Linked<Program> fed = offered;
        try {
            if (fed)
                feeder.begin(*fed);
            while (quirnmem::OwnedRow row{stopping ? nullptr : nextUngrouped(*inputStream)}) {
                if (isForEachRow) {
                    fed = startProgram(wrapped([&] { return helper.getRowCommandLine(row.get()); }), true, true);
                    offer(fed);
                    feeder.begin(*fed);
                }
                wrapped([&] { feeder.write(row, *fed); });
                if (isForEachRow) {
                    feeder.end(*fed);
                    waitFor(drained);
                }
            }
            if (!isForEachRow)
                feeder.end(*fed);
        } catch (...) {
            keepFailure(takeCaught(errorInternal, "Unexpected exception caught in the input of a pipe"));
        }
        if (fed)
            fed->process->closeInput(); // the consumer reads the output to its end
        ready.signal();
    }
    void offer(const Linked<Program> &started)
    {
        {
            LockScope block(crit);
            offered = started;
        }
        ready.signal();
    }
    void keepFailure(IException *taken)
    {
        LockScope block(crit);
        inputFailure.take(taken);
    }

    Puller puller{*this};
    ProgramFeeder feeder;         // used by the puller
    InterruptableSemaphore ready; // signalled when a program is offered, and at the end of the input
    InterruptableSemaphore drained;
    Mutex crit; // guards the next two members while the puller runs
    Linked<Program> offered;
    Owned<IException> inputFailure;
    bool isForEachRow = false;
    bool isGroupEach = false;
    bool hasRows = false; // the current program has returned rows
    bool hasEnded = false;
};

/// Checks that the helper has what is needed to write rows as CSV or XML.
template <class Helper> void checkPipeFormat(const IQuirnServerActivityFactory &factory)
{
    Owned<IHVundArg> made(&factory.getHelper());
    Helper &helper = helperAs<Helper>(*made, factory.queryId(), factory.getKind());
    const unsigned flags = helper.getPipeFlags();
    const bool lacksCsv = (flags & VPFwritecsvtopipe) && !helper.queryCsvOutput();
    if (lacksCsv || ((flags & VPFwritexmltopipe) && !helper.queryXmlOutput()))
        throwForStep(factory.queryId(),
                     makeErrorf(errorEdge, "Activity %u sends %s to a program, but its helper has no %s",
                                factory.queryId(), lacksCsv ? "CSV" : "XML",
                                lacksCsv ? "queryCsvOutput" : "queryXmlOutput"));
}

class CQuirnServerPipeThroughActivityFactory : public SimpleServerFactory<CQuirnServerPipeThroughActivity>
{
public:
    explicit CQuirnServerPipeThroughActivityFactory(const ActivityNode &node) : SimpleServerFactory(node)
    {
        checkPipeFormat<IHVundPipeThroughArg>(*this);
    }
    bool makesGroups() const override
    {
        Owned<IHVundArg> helper(&getHelper());
        return helperAs<IHVundPipeThroughArg>(*helper, id, kind).getPipeFlags() & VPFgroupeachrow;
    }
};

class CQuirnServerPipeWriteActivity : public PipeActivity<CQuirnServerInternalSinkActivity, IHVundPipeWriteArg>
{
public:
    using PipeActivity::PipeActivity;

    void onExecute() override
    {
        numRows = 0;
        feeder.create(helper, helper.getPipeFlags(), input->queryOutputMeta(), queryCodeContext(), activityId);
        try {
            writeRows();
        } catch (IException *e) {
            Owned<IException> failure(e);
            if (program) {
                program->process->closeInput();
                program->checkExitAfterFailure(helper.getPipeFlags());
            }
            throw failure.detach();
        }
        isWritten = true;
    }
    void stop() override
    {
        if (std::exchange(isWritten, false) && helper.getSequence() >= 0) {
            try {
                noteResult();
            } catch (...) {
                ctx->notifyException(Owned<IException>(takeCaught()).get());
            }
        }
        endProgram();
        program.clear();
        CQuirnServerInternalSinkActivity::stop();
    }

private:
    void writeRows()
    {
        const bool isForEachRow = helper.recreateEachRow();
        if (!isForEachRow)
            launch(helper.getCommandLine());
        while (quirnmem::OwnedRow row{nextUngrouped(*inputStream)}) {
            ++processed;
            ++numRows;
            if (isForEachRow)
                launch(wrapped([&] { return helper.getRowCommandLine(row.get()); }));
            wrapped([&] { feeder.write(row, *program); });
            if (isForEachRow)
                end();
        }
        if (!isForEachRow)
            end();
    }
    void launch(char *takenCommand)
    {
        program = startProgram(takenCommand, true, false);
        feeder.begin(*program);
    }
    void end()
    {
        feeder.end(*program);
        Owned<Program> ended = std::move(program);
        ended->checkExit(helper.getPipeFlags());
    }
    void noteResult()
    {
        const int sequence = helper.getSequence();
        Owned<IWorkUnit> wu(ctx->updateWorkUnit());
        if (wu && Owned<IWorkUnitResult>(wu->getResult(nullptr, sequence)))
            wu->setResultFile(sequence, numRows, nullptr, false);
    }

    ProgramFeeder feeder;
    Owned<Program> program; // the program that rows are being written to
    uint64_t numRows = 0;   // number of rows in this run
    bool isWritten = false;
};

class CQuirnServerPipeWriteActivityFactory : public SimpleSinkFactory<CQuirnServerPipeWriteActivity>
{
public:
    explicit CQuirnServerPipeWriteActivityFactory(const ActivityNode &node) : SimpleSinkFactory(node)
    {
        checkPipeFormat<IHVundPipeWriteArg>(*this);
    }
};

} // namespace

ServerActivityCreator *const createQuirnServerPipeReadActivityFactory =
    createFactory<SimpleServerFactory<CQuirnServerPipeReadActivity, SourceFactory<>>>;
ServerActivityCreator *const createQuirnServerPipeThroughActivityFactory =
    createFactory<CQuirnServerPipeThroughActivityFactory>;
ServerActivityCreator *const createQuirnServerPipeWriteActivityFactory =
    createFactory<CQuirnServerPipeWriteActivityFactory>;
