// A bank with events, for tests that play them.
//
//     EventBank bank;
//     const uint32_t tone = bank.waveform(sine(440, 48000, 4800));
//     EventItem event = bank.event(100);
//     event.triggered = {{bank.instrument(tone, event), 24000}};
//     bank.add(event);
#pragma once
#include "support/bank_file.h"

struct TriggerItem
{
    // The number that EventBank::instrument() returned. Make that instrument for the same event,
    // as it stores the IDs of the event's timeline and master track.
    uint32_t instrument;
    uint32_t position = 0; // ticks of 48 kHz
    uint32_t length = 48000;
};

// The event's ID is `number`, those of its timeline and its master track follow.
struct EventItem
{
    // An event 100 takes the IDs 100, 101 and 102, so the next event in the same bank can be 103
    // at the earliest. The numbers 2 and 3 belong to the buses that the constructor makes.
    uint32_t number;
    std::vector<TriggerItem> triggered = {}, timeLocked = {};
    std::vector<std::string> sustainPoints = {}; // position, conditions
    int maxInstances = 32;
    uint32_t stealingMode = 1;
    uint32_t flags = 1; // the host may start it
    float cooldown = 0;
    std::vector<std::string> parameterLayouts = {}, parameterIds = {};

    uint32_t timeline() const { return number + 1; }
    uint32_t masterTrack() const { return number + 2; }
};

struct InstrumentItem
{
    float volume = 0; // dB
    float pitch = 0;  // semitones
    int loopCount = 0;
    uint32_t flags = 0;
    float probability = 100;
    uint32_t startOffset = 0;
    std::string conditions = ::bytes(0u);
};

struct EventBank : BankBytes
{
    static constexpr uint32_t kMasterBus = 2, kInputBus = 3;

    EventBank()
    {
        lists["MBSS"] = {list("MBUS", chunk("MBSB", id(kMasterBus), routing(0)), busBody(true), kNoProperties)};
        lists["IBSS"] = {list("IBUS", chunk("IBSB", id(kInputBus), routing(kMasterBus)), busBody(true), kNoProperties)};
        // waveform() assigns to entry 0 and doesn't create it, so it has to exist from the start.
        sampleBanks = {""};
    }

    static std::string routing(uint32_t bus) { return element(id(bus), 0u, -1); }
    static std::string busBody(bool isGlobal, float volume = 0)
    {
        return chunk("BUS ", uint32_t(isGlobal), 0u, array({}), array({}), element(volume, 0.0f), array({}), INT32_MAX,
                     0u, array({}), array({}), -1, 0u);
    }

    // The first waveform gets the number 1000 and refers to sound 0, the second gets 1001 and
    // refers to sound 1. Both values come from the count before the new sound is appended, so the
    // push into mSounds has to stay after them.
    uint32_t waveform(const Samples &samples, uint32_t mode = 1)
    {
        const uint32_t number = 1000 + uint32_t(mSounds.sounds.size());
        lists["WAVS"].push_back(chunk("WAV ", id(number), element(0u, uint32_t(mSounds.sounds.size()), mode)));
        mSounds.sounds.push_back(pcmBankSound(mono(samples), 48000));
        // Serializes the sounds added so far once more, so the bank is complete after each call.
        sampleBanks[0] = mSounds.bytes();
        return number;
    }

    // Reads only the IDs of the event, so it can run before the event is filled in and added. The
    // triggers of the event need the number returned here.
    uint32_t instrument(uint32_t waveform, const EventItem &event, const InstrumentItem &item = {})
    {
        const uint32_t number = mNextInstrument++;
        lists["WAIS"].push_back(list("WAIT", chunk("WAIB", id(number), id(waveform)),
                                     instrumentBody(event.timeline(), event.masterTrack(), item), kNoProperties));
        return number;
    }
    static std::string instrumentBody(uint32_t timeline, uint32_t track, const InstrumentItem &item)
    {
        return chunk("INST", id(timeline), item.volume, item.pitch, item.loopCount, item.flags, 0.0f, item.probability,
                     0.0f, 0.0f, 0u, 0, id(0), 1.0f, 0.0f, INT32_MAX, routing(track), 0u, item.startOffset, 0.0f, 0.0f,
                     item.conditions);
    }

    // Writes the values that the event has now. Later changes to it don't reach the bank, so fill
    // in its triggers first. The event, its master track and its timeline go into three separate
    // lists and are tied together by their IDs.
    void add(const EventItem &event)
    {
        lists["EVTS"].push_back(
            list("EVNT",
                 chunk("EVTB", id(event.number), id(0), id(event.timeline()), id(kInputBus), id(event.masterTrack()),
                       event.maxInstances, 128u, false, 0u, array(event.parameterLayouts), array({}), array({}), 0.0f,
                       event.stealingMode, event.cooldown, event.flags, array({}), array(event.parameterIds), array({}),
                       1.0f, 20.0f),
                 kNoProperties));
        lists["MBSS"].push_back(
            list("MBUS", chunk("MBSB", id(event.masterTrack()), routing(0)), busBody(false), kNoProperties));
        // Turns each trigger into the bytes of its instrument's ID, position and length. Without
        // triggers, the array is empty.
        const auto places = [](const std::vector<TriggerItem> &items)
        {
            std::vector<std::string> all;
            for (const TriggerItem &item : items)
                all.push_back(::bytes(id(item.instrument), item.position, item.length));
            return array(all);
        };
        lists["TLNS"].push_back(
            list("TMLN",
                 chunk("TLNB", id(event.timeline()), places(event.triggered), places(event.timeLocked),
                       array(event.sustainPoints, false), array({}), array({})),
                 list("TRNS"), chunk("CTRO", array({}))));
    }

private:
    SampleBank mSounds{SampleBank::PCM16};
    uint32_t mNextInstrument = 2000;
};
