// Weak references must notice when their object was freed, even if a new object has the same address.
#include "runtime/live_objects.h"

#include <gtest/gtest.h>
#include <optional>

namespace
{
struct Thing
{
    Thing() { gLiveObjects<Thing>.add(this); }
    ~Thing() { gLiveObjects<Thing>.remove(this); }
    static ZIRK_RESULT validate(const void *handle, Thing **thing, const void *)
    {
        *thing = static_cast<Thing *>(const_cast<void *>(handle));
        return gLiveObjects<Thing>.contains(handle) ? ZIRK_OK : ZIRK_ERR_BAD_HANDLE;
    }
    const uint64_t mSerial = ++gLastSerial;
};
} // namespace

TEST(WeakRef, NoticesTheEndOfItsObjectEvenIfAnotherObjectHasTheSameAddress)
{
    std::optional<Thing> storage(std::in_place);
    const WeakRef reference(&*storage);
    EXPECT_FALSE(reference.isGone());
    storage.reset();
    EXPECT_TRUE(reference.isGone());
    storage.emplace();
    EXPECT_TRUE(reference.isGone());
    EXPECT_FALSE(WeakRef<Thing>(nullptr).isGone());
}
