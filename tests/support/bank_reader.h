// Reads a model from bytes that a test has composed, as if they came from a bank file.
//
//     MappingModel mapping;
//     EXPECT_EQ(BankReader(chunk("MAP ", id(7), array({}))).read(mapping), ZIRK_OK);
#pragma once
#include "file/file_memory.h"
#include "model/bankstream.h"

#include <string>

struct BankReader
{
    // `version` is the version of the bank format in which the bytes are written.
    explicit BankReader(const std::string &bankBytes, uint32_t version = kBankVersion)
        : bytes(bankBytes), stream(openFile(), uint32_t(bytes.size()))
    {
        stream.mVersion = version;
    }
    BankReader(const BankReader &) = delete;

    // Reads the next model from the bytes.
    template <class Model> ZIRK_RESULT read(Model &model)
    {
        model.serialize(stream);
        return stream.mResult;
    }
    MemoryFile &openFile()
    {
        file.init(nullptr, 0, 0);
        file.open(bytes.data(), uint32_t(bytes.size()), 0, nullptr);
        return file;
    }

    const std::string bytes;
    MemoryFile file;
    BankStream stream; // public, so that tests can also read data that isn't a model
};
