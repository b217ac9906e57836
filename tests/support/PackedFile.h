// Writes a packed library to the test's disk: a resource file with a zip of the members, and the version it was built for.
//
//   PackedFile motors;
//   motors.zip.Add("torque.kq", bytes, ":torque.kq");
//   motors.Write("/c/Motors.jqlibp", PackedFile::Item("torque.kq", "KQ", "torque.kq"));
//
// The comment of a zip entry is the rest of the member's whole name, if others may use the member.
#pragma once
#include "core/memory/MemoryManager.h"
#include "loading/containers/ArchiveEdit.h"
#include "loading/containers/PackedLibraryPaths.h"
#include "loading/containers/Zip.h"
#include "support/TempRoot.h"
#include "support/ZipImage.h"
#include <cstdio>
#include <fstream>
#include <gtest/gtest.h>
#include <iterator>

struct PackedFile {
    ZipImage zip;
    std::string types;  // types that all members share; if empty, each member has its own
    char os = 14;       // this system

    void Write(const std::string& path, const std::string& items) { Put(path, Image(items)); }
    std::string Image(const std::string& items)
    {
        zip.Add(kEmbeddedDescription, Description(items));
        return Bytes();
    }
    std::string Bytes() const  // the zip has to contain a description already
    {
        int32_t file = 0;
        UHandle image = nullptr;
        EXPECT_EQ(ArchiveCreateInMemory(&file), kNoErr);
        if (!types.empty())
            AddResource(file, MakeQuadChar("DATA"), 0, types);
        AddResource(file, kZipResource, 0, zip.Scrambled());
        AddResource(file, MakeQuadChar("DATA"), 3, {os});
        AddResource(file, MakeQuadChar("DATA"), 4, {2});
        EXPECT_EQ(RGetResFile(file)->RGetMemFileHandle(&image), kNoErr);
        const std::string bytes(reinterpret_cast<const char*>(*image), DSGetHandleSize(image));
        DSDisposeHandle(image);
        RCloseFile(file);
        return bytes;
    }

    static std::string Description(const std::string& contents) { return "<?xml version='1.0' encoding='UTF-8'?><Library JQVersion='10008000'>" + contents + "</Library>"; }
    static std::string Item(const std::string& name, const std::string& type, const std::string& url, const std::string& facts = "")
    {
        return "<Item Name='" + name + "' Type='" + type + "' URL='" + url + "'>" + facts + "</Item>";
    }
    static std::string Property(const std::string& name, const std::string& type, const std::string& value)
    {
        return "<Property Name='" + name + "' Type='" + type + "'>" + value + "</Property>";
    }
    // Returns a unit's file with changed resources: Changed(bytes, [](int32_t file) { (void)PackedFile::Take(file, type); })
    template <class Change> static std::string Changed(const std::string& unit, Change change)
    {
        const PathRef path("/c/changed.tmp", PathRef::kStringUnix);
        const std::string host = RootFolder() + std::string("/c/changed.tmp");
        Put("/c/changed.tmp", unit);
        int32_t file = 0;
        EXPECT_EQ(ROpenFile(&path, kFMReadWrite, &file, nullptr, nullptr), kNoErr);
        change(file);
        EXPECT_EQ(RCloseFile(file), kNoErr);
        const std::string bytes = BytesOf(host);
        std::remove(host.c_str());
        return bytes;
    }
    // Removes the resource from its file, and returns its data.
    static std::string Take(int32_t file, QuadChar type)
    {
        UHandle data = nullptr;
        EXPECT_EQ(RGet(file, type, 0, &data), kNoErr);
        const std::string bytes(reinterpret_cast<const char*>(*data), DSGetHandleSize(data));
        EXPECT_EQ(RRemove(data, file), kNoErr);
        DSDisposeHandle(data);
        return bytes;
    }
    static void AddResource(int32_t file, QuadChar type, int32_t id, const std::string& bytes)
    {
        UHandle data = nullptr;
        ASSERT_EQ(DSCopyBlockToHandle(&data, bytes.data(), bytes.size()), kNoErr);
        ASSERT_EQ(RAdd(data, file, type, id, nullptr), kNoErr);
    }
    static std::string BytesOf(const std::string& file)
    {
        std::ifstream stream(file, std::ios::binary);
        return {std::istreambuf_iterator<char>(stream), {}};
    }
    static void Put(const std::string& path, const std::string& bytes) { std::ofstream(RootFolder() + path, std::ios::binary) << bytes; }
};
