#pragma once

/// Makes room for one more element in each of the arrays that describe the same things, so that memory that runs out
/// can't leave them with different lengths.
template <class... Arrays>
void MakeRoomForOneMore(Arrays&... arrays) {
    const auto makeRoom = [](auto& array) {
        if (array.size() == array.capacity()) array.reserve(2 * array.size() + 1);
    };
    (makeRoom(arrays), ...);
}
