/*
 * Fills the solver with random blocks, drives and contacts and checks the outcome by the
 * conditions that a solution must meet, not by known values. MadeUp::Solve begins with the number
 * of places, adds the blocks of each row or contact just before the row or contact itself, and
 * then solves. The test alternates between a small setting and a large loose one, whose random
 * numbers go on from trial to trial. MeasureEnergy then sums up what the impulses have done.
 */
#include "Solvers/Impulses/Impulses.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

// Made-up contacts and motors that share some coordinates.

namespace {

struct MadeUp {
    std::size_t nbPlaces = 6, nbContacts = 5;
    bool areLoose = false;  // so that several can be solved at once
    static constexpr std::size_t nbDrives = 4;

    // Both settings start from this seed and keep their own sequence, so each run of the test
    // meets the same problems.
    std::mt19937 random{3};
    std::normal_distribution<double> any;
    Impulses impulses;

    void AddBlocks(int nbRows) {
        // One place from each half, so that the two differ: with 6 places, one of 0 to 2 and one
        // of 3 to 5.
        const std::size_t half = nbPlaces / 2;
        for (const std::size_t place : {random() % half, half + random() % half}) {
            Four(&rows)[3] = impulses.AddBlock(place);
            // Rows beyond nbRows are cleared: a drive uses the first one only.
            for (int k = 0; k < 3; ++k)
                rows[k] = k < nbRows ? Four{any(random), any(random), any(random), any(random)} : Four{};
        }
    }

    /// Of two loose bodies, the second of which may be fixed. They push each other along the axes.
    void AddLooseBlocks(double (&roots)[2]) {
        // With 60 places this is 15, so the first body starts at an even place from 0 to 28 and
        // the second at one from 30 to 58. The odd place after it takes the turns.
        const std::size_t half = nbPlaces / 4;  // two places each
        for (const std::size_t side : {0, 1}) {
            // The root of a body that is left out stays zero, as the caller has set it.
            if (side == 1 && random() % 4 == 0) continue;
            // At least 1 in size, and of opposite sign for the two bodies, since they push each
            // other apart.
            roots[side] = (side == 0 ? 1.0 : -1.0) * (1.0 + std::abs(any(random)));
            const std::size_t place = 2 * (side * half + random() % half);
            Four(&linear)[3] = impulses.AddBlock(place);
            for (int k = 0; k < 3; ++k) {
                linear[k] = Four{};
                linear[k][k] = roots[side];
            }
            for (Four& row : impulses.AddBlock(place + 1))
                row = Four{any(random), any(random), any(random), 0.0};
        }
    }

    void Solve() {
        impulses.Begin(nbPlaces);
        for (std::size_t i = 0; i < nbDrives; ++i) {
            AddBlocks(1);
            Impulses::Row& drive = impulses.AddDrive();
            drive.speed = any(random);
            using Role = Impulses::Row::Role;
            i % 2 == 0 ? drive.LetPush(Role::eStops, 1) : drive.LetPush(Role::eDrives, 0, 0.1);
        }
        for (std::size_t i = 0; i < nbContacts; ++i) {
            double roots[2] = {};
            areLoose ? AddLooseBlocks(roots) : AddBlocks(3);
            const ContactResponse response = impulses.MeasureResponse();
            // The test relies on this 0.2 as the bound of friction relative to pressure.
            Impulses::Contact& contact = impulses.AddContact({{.leastSpeed = 0.0}, 0.2, response}, response);
            contact.speed = Four{any(random), any(random), any(random)};
            // Only the pressure is set, and it is not negative, so the start is within the bounds.
            contact.impulse = Four{std::abs(any(random))};  // of some last step
            std::ranges::copy(roots, contact.roots);
        }
        impulses.Solve({1e-10, 20000}, 0.0);
    }
};

/// Twice the energy that impulses add to what moves with these speeds.
double MeasureEnergy(const MadeUp& made) {
    // If impulses change speeds v by y, twice the energy grows by y * y + 2 * v * y, and the
    // second part is impulse times former speed, summed over the rows. A speed of -1 that an
    // impulse of 1 stops gives 1 - 2 = -1.
    const Impulses& impulses = made.impulses;
    double energy = 0.0;
    for (std::size_t i = 0; i < made.nbPlaces; ++i) {
        const Four& y = impulses.GetChange(i);
        energy += y[0] * y[0] + y[1] * y[1] + y[2] * y[2] + y[3] * y[3];
    }
    for (const Impulses::Row& drive : impulses.GetDrives())
        energy += 2.0 * drive.impulse * drive.speed;
    for (const Impulses::Contact& contact : impulses.GetContacts()) {
        for (int k = 0; k < 3; ++k)
            energy += 2.0 * contact.impulse[k] * contact.speed[k];
    }
    return energy;
}

TEST(Impulses, BringMadeUpRowsToRestWithinTheirBounds) {
    MadeUp few, many;
    many.nbPlaces = 60;
    many.nbContacts = 40;
    many.areLoose = true;
    for (int trial = 0; trial < 200; ++trial) {
        SCOPED_TRACE(trial);
        MadeUp& made = trial % 2 == 0 ? few : many;
        made.Solve();
        const Impulses& impulses = made.impulses;
        const double exact = made.areLoose ? 1e-5 : 1e-6;  // seven digits lead to the impulses of loose bodies
        for (const Impulses::Row& drive : impulses.GetDrives()) {
            const double speed = impulses.MeasureSpeed(drive);
            EXPECT_GE(drive.impulse, drive.lower);
            EXPECT_LE(drive.impulse, drive.upper);
            // A row may keep a speed only where its impulse has reached a bound: a positive one at
            // the lower bound, a negative one at the upper. Between the bounds it has to be at
            // rest.
            EXPECT_TRUE(speed < exact || drive.impulse < drive.lower + exact) << speed;
            EXPECT_TRUE(speed > -exact || drive.impulse > drive.upper - exact) << speed;
        }
        for (const Impulses::Contact& contact : impulses.GetContacts()) {
            const double pressure = contact.impulse[0], speed = impulses.MeasureNormalSpeed(contact);
            EXPECT_GE(pressure, 0.0);
            EXPECT_GT(speed, -exact);
            // A contact either presses or opens, so one of the two factors has to vanish.
            EXPECT_NEAR(pressure * speed, 0.0, exact);
            EXPECT_LT(std::hypot(contact.impulse[1], contact.impulse[2]), 0.2 * pressure + exact);
        }
        // Impulses that bring rows to rest may take energy away, but add none beyond the
        // tolerance.
        EXPECT_LT(MeasureEnergy(made), exact);
    }
}

}  // namespace
