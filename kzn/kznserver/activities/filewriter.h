#pragma once

#include "kzn/kzn/settings.h"
#include "kzn/kznfile/writehandler.h"
#include "kzn/kznpilk/pilkhelper.h"
#include "kzn/kznserver/groups.h"
#include "kzn/kznserver/internalsink.h"
#include "platform/core/caught.h"
#include "platform/runtime/activities/write.h"
#include "platform/runtime/storedlayout.h"
#include "platform/store/filedesc.h"
#include "platform/store/planes.h"
#include "platform/streams/rowbatch.h"
#include "platform/workunit/workunit.h"

#include <optional>

/// Base of the activities that write files and indexes. writeFile writes the whole file, and `stop` then gives it its
/// name. If writing or publishing fails, a file that had this name before is kept.
template <class Helper> class FileWriterActivity : public CQuirnServerInternalSinkActivity, public IQuirnPublishCallback
{
public:
    using CQuirnServerInternalSinkActivity::CQuirnServerInternalSinkActivity;

    void onExecute() final
    {
        numRows = 0;
        rows.emplace(*inputStream);
        writeFile();
        rows.reset();
        isWritten = true;
    }
    void stop() override
    {
        try {
            end();
        } catch (...) {
            ctx->notifyException(Owned<IException>(takeCaught()).get());
        }
        CQuirnServerInternalSinkActivity::stop();
    }
    void reset() override
    {
        CQuirnServerInternalSinkActivity::reset();
        rows.reset();
        writer.clear();
    }
    uint64_t getRowCount() const override { return numRows; }
    IUserDescriptor *queryUserDescriptor() const override
    {
        if (IConstWorkUnit *wu = ctx->queryWorkUnit())
            return wu->queryUserDescriptor();
        /// The write handler keeps the descriptor.
        return Owned<IQuirnPilkHelper>(connectToPilk(0))->queryUserDescriptor();
    }

protected:
    QuirnSourceCharacteristics getActivityCharacteristics() const override
    {
        return CQuirnServerInternalSinkActivity::getActivityCharacteristics() | QuirnSourceCharacteristics::isLongWork;
    }
    virtual void writeFile() = 0; // writes and closes the writer's file
    /// Adds the published file to the workunit.
    virtual void noteFile(IWorkUnit &wu, const char *expandedName, const IQuirnWriteHandler &file) = 0;

    StringArray getHelpersClusters() const
    {
        StringArray clusters;
        for (unsigned i = 0; const char *cluster = helper.getCluster(i); ++i)
            clusters.append(cluster);
        return clusters;
    }
    /// Returns where a file is written if the query names no place.
    static StringBuffer getDefaultCluster(bool isPersist)
    {
        StringBuffer cluster;
        if (isPersist)
            getPersistPlane(cluster);
        else
            getDefaultStoragePlane(cluster);
        if (cluster.isEmpty())
            cluster.append(quirnName.isEmpty() ? "." : quirnName.text());
        return cluster;
    }
    void openWriter(const StringArray &clusters, bool overwrite, bool extend)
    {
        RtlText name(helper.getFileName());
        REQUIRE_AS(name, "rawLogicalName");
        fileName = StringBuffer(name.get());
        isWritten = false;
        writer.take(ctx->createWriteHandler(name.get(), overwrite, extend, clusters, true));
    }
    const void *nextUngroupedRow()
    {
        const void *row = rows->nextRow(allRows);
        if (!row)
            row = rows->nextRow(allRows);
        countRow(row);
        return row;
    }
    void countRow(const void *row)
    {
        if (row) {
            ++processed;
            ++numRows;
        }
    }

    struct PropertyFlags // flags of the helper for properties that all files can have
    {
        unsigned expires, update, restricted;
    };
    void setCommonProperties(IPropertyTree &file, const PropertyFlags &flags) const
    {
        file.writeInt64("@recordCount", int64_t(numRows));
        if (IConstWorkUnit *wu = ctx->queryWorkUnit()) {
            file.writeText("@owner", wu->queryUser());
            file.writeText("@workunit", wu->queryId());
            file.writeText("@job", wu->queryJobName());
        }
        if (helper.getFlags() & flags.expires)
            setExpiryTime(file, helper.getExpiryDays());
        if (helper.getFlags() & flags.update) {
            unsigned oxtCrc;
            uint64_t totalCrc;
            helper.getUpdateCRCs(oxtCrc, totalCrc);
            file.writeInt64("@oxtCRC", oxtCrc);
            file.writeInt64("@totalCRC", int64_t(totalCrc));
        }
        file.writeInt64("@formatCrc", helper.getFormatCrc());
        if (helper.getFlags() & flags.restricted)
            file.writeBool("restricted", true);
        const char *layout = helper.queryRecordOXT();
        if (layout && *layout)
            file.writeText("OXT", layout);
        setRtlFormat(file, helper.queryDiskRecordSize());
    }

    Helper &helper = helperOf<Helper>();
    Owned<IQuirnWriteHandler> writer; // exists from the start to the stop
    uint64_t numRows = 0;             // rows of this run
    std::optional<BatchReader> rows;  // reads the input while the file is written

private:
    void end()
    {
        Owned<IQuirnWriteHandler> ended(std::move(writer));
        if (!ended)
            return;
        ended->finish(isWritten, this);
        if (Owned<IWorkUnit> wu(isWritten ? ctx->updateWorkUnit() : nullptr); wu) {
            StringBuffer name;
            expandLogicalFilename(name, fileName.text(), wu.get(), false, false);
            if (!name.isEmpty())
                noteFile(*wu, name.text(), *ended);
        }
    }

    StringBuffer fileName; // as the helper returns it
    bool isWritten = false;
};
