// Calls rtkit, the service that raises thread priorities, through D-Bus. This file implements the small part of the
// D-Bus protocol that this call needs, so that the engine needs no library for it:
//
//     login     the engine sends "\0AUTH EXTERNAL <user id>", the bus replies "OK ...", the engine sends "BEGIN". Each
//               character of the user id is sent as its code in hexadecimal
//     message   header, fields, padding up to a multiple of 8 bytes, body
//     header    'l' (little-endian), type 8 bits, flags 8, version 8, length of the body 32, serial number 32,
//               length of the fields 32; lengths are in bytes
//     field     code 8 bits, type of the value, value; begins at a multiple of 8 bytes
//     body      the arguments of the call
//
// rtkit also offers real-time scheduling, but the engine doesn't ask for it: the kernel would then kill the process if
// a thread runs for 200 ms without a pause. This can happen to a busy mixer, and must not end the game.
#include "linux/os_rtkit.h"

#include "runtime/strings.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <string_view>
#include <sys/socket.h>
#include <sys/time.h>
#include <sys/un.h>
#include <unistd.h>

constexpr int kTimeoutMs = 250;       // time limit for each send and receive
constexpr uint32_t kHeaderBytes = 16; // without the fields

namespace
{
enum MessageType : uint8_t
{
    CALL = 1,
    REPLY,
    FAILURE
};

// A call of a method of a D-Bus service, as the bytes that are sent.
class Message
{
public:
    // A call of the method `member`. `types` are the D-Bus type codes of its arguments.
    Message(uint32_t serial, std::string_view service, std::string_view path, std::string_view member,
            std::string_view types)
    {
        for (const char byte : {'l', char(CALL), '\0', '\1'})
            addNumber(byte);
        addNumber(uint32_t(0)); // length of the body, set later
        addNumber(serial);
        addNumber(uint32_t(0)); // length of the fields, set later
        // The fields: 1: object path, 2: interface, 3: method, 6: destination, 8: signature of the arguments.
        addField(1, 'o', path);
        addField(2, 's', service);
        addField(3, 's', member);
        addField(6, 's', service);
        if (!types.empty())
        {
            align(8);
            for (const char byte : {'\10', '\1', 'g', '\0', char(types.size())})
                addNumber(byte);
            addText(types);
        }
        overwrite(kHeaderBytes - 4, mSize - kHeaderBytes);
        align(8);
        mBodyStart = mSize;
    }
    // Adds a number, at a position that is a multiple of the number's size.
    template <class T> void addNumber(T value)
    {
        align(sizeof value);
        std::memcpy(mBytes + mSize, &value, sizeof value);
        mSize += sizeof value;
        if (mBodyStart)
            overwrite(4, mSize - mBodyStart);
    }
    std::string_view bytes() const { return {mBytes, mSize}; }

private:
    // Adds zeros until the length of the message is a multiple of `size`.
    void align(uint32_t size)
    {
        while (mSize % size)
            mBytes[mSize++] = 0;
    }
    // Replaces the number at `position`.
    void overwrite(uint32_t position, uint32_t value) { std::memcpy(mBytes + position, &value, sizeof value); }
    void addText(std::string_view text)
    {
        std::memcpy(mBytes + mSize, text.data(), text.size());
        mSize += uint32_t(text.size());
        mBytes[mSize++] = 0;
    }
    void addField(char code, char type, std::string_view text)
    {
        align(8);
        for (const char byte : {code, '\1', type, '\0'})
            addNumber(byte);
        addNumber(uint32_t(text.size()));
        addText(text);
    }

    char mBytes[512];
    uint32_t mSize = 0;
    uint32_t mBodyStart = 0; // where the body begins; 0 until the fields are complete
};

// A connection to the D-Bus of the system.
class BusConnection
{
public:
    ~BusConnection()
    {
        if (mSocket >= 0)
            close(mSocket);
    }
    bool connect()
    {
        sockaddr_un address = {.sun_family = AF_UNIX};
        const char *const customAddress = std::getenv("DBUS_SYSTEM_BUS_ADDRESS");
        constexpr std::string_view kPathPrefix = "unix:path=";
        const std::string_view busAddress = customAddress ? customAddress : "unix:path=/run/dbus/system_bus_socket";
        if (!busAddress.starts_with(kPathPrefix))
            return false;
        const std::string_view path =
            busAddress.substr(kPathPrefix.size(), busAddress.find_first_of(",;") - kPathPrefix.size());
        if (path.size() >= sizeof address.sun_path)
            return false;
        path.copy(address.sun_path, path.size());

        mSocket = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
        const timeval timeout = {.tv_sec = 0, .tv_usec = kTimeoutMs * 1000};
        for (const int option : {SO_RCVTIMEO, SO_SNDTIMEO})
            if (setsockopt(mSocket, SOL_SOCKET, option, &timeout, sizeof timeout) != 0)
                return false;
        return ::connect(mSocket, reinterpret_cast<sockaddr *>(&address), sizeof address) == 0 && logIn();
    }
    bool send(std::string_view bytes) const
    {
        return ::send(mSocket, bytes.data(), bytes.size(), MSG_NOSIGNAL) == ssize_t(bytes.size());
    }
    // Waits for the reply to the last call, and ignores other messages. Returns false if the call has failed.
    bool receiveReply() const
    {
        for (;;)
        {
            struct
            {
                uint8_t byteOrder, type, flags, version;
                uint32_t bodyBytes, serial, fieldBytes;
            } header;
            static_assert(sizeof header == kHeaderBytes);
            if (!receive(reinterpret_cast<char *>(&header), sizeof header) || header.byteOrder != 'l')
                return false;
            for (uint64_t remaining = (uint64_t(header.fieldBytes) + 7) / 8 * 8 + header.bodyBytes; remaining;)
            {
                char discarded[256];
                const size_t partSize = std::min<uint64_t>(remaining, sizeof discarded);
                if (!receive(discarded, partSize))
                    return false;
                remaining -= partSize;
            }
            if (header.type == REPLY || header.type == FAILURE)
                return header.type == REPLY;
        }
    }

private:
    // Waits until `size` bytes have arrived. Returns false after a time-out or an error.
    bool receive(char *bytes, size_t size) const { return recv(mSocket, bytes, size, MSG_WAITALL) == ssize_t(size); }
    bool logIn() const
    {
        char user[16], loginLine[64];
        const int userDigits = ZIRK_snprintf(user, sizeof user, "%u", unsigned(getuid()));
        int loginLength = ZIRK_snprintf(loginLine + 1, sizeof loginLine - 1, "AUTH EXTERNAL ") + 1;
        loginLine[0] = 0;
        for (int i = 0; i < userDigits; ++i)
            loginLength +=
                ZIRK_snprintf(loginLine + loginLength, int(sizeof loginLine) - loginLength, "%x", unsigned(user[i]));
        if (!send({loginLine, size_t(loginLength)}) || !send("\r\n"))
            return false;
        char reply[2];
        if (!receive(reply, sizeof reply) || std::string_view(reply, 2) != "OK")
            return false;
        for (char byte = 0; byte != '\n';)
            if (!receive(&byte, 1))
                return false;
        return send("BEGIN\r\n");
    }

    int mSocket = -1;
};
} // namespace

bool requestNice(pid_t thread, int nice)
{
    // The bus expects this call first.
    Message hello(1, "org.freedesktop.DBus", "/org/freedesktop/DBus", "Hello", "");
    Message niceRequest(2, "org.freedesktop.RealtimeKit1", "/org/freedesktop/RealtimeKit1", "MakeThreadHighPriority",
                        "ti"); // 64 bits unsigned, 32 bits signed
    niceRequest.addNumber(uint64_t(thread));
    niceRequest.addNumber(int32_t(nice));
    BusConnection bus;
    return bus.connect() && bus.send(hello.bytes()) && bus.receiveReply() && bus.send(niceRequest.bytes()) &&
           bus.receiveReply();
}
