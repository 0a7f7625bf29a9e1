/*
 * Writes the entries between brackets, with a comma before each but the first; an empty vector
 * gives [].
 */
#include "Numerics/VEQDynRRVectorn.h"

#include "Support/VEQTYVStream.h"

VEQTYVStream& operator<<(VEQTYVStream& stream, const VEQDynRRVectorn& x) {
    stream << '[';
    for (int i = 0; i < x.GetN(); ++i)
        stream << (i ? ", " : "") << x[i];
    return stream << ']';
}
