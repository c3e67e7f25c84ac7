// Sends a changed bank to a runtime as the authoring tool does, while the bank's events play.
#pragma once
#include "manager/manager.h"
#include "support/event_runtime.h"

#include <fstream>
#include <gtest/gtest.h>
#include <thread>

// Sends the bank, and waits until the runtime has read it. The next update replaces the models.
template <class Bank> void sendLiveUpdate(EventRuntime &runtime, const Bank &bank)
{
    const std::string path = testing::TempDir() + "update.bank";
    std::ofstream(path, std::ios::binary) << bank.bytes();
    // The pointer that the host has is the handle of the Manager.
    Manager &manager = *findObject<Manager>(uint32_t(reinterpret_cast<uintptr_t>(runtime.system())));
    EXPECT_EQ(manager.receiveLiveUpdateBank(path.c_str()), ZIRK_OK);
    while (manager.isReceivingLiveUpdate())
        std::this_thread::yield();
}
