#include "Solvers/BoundedImpulses.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <numeric>
#include <utility>

namespace {

double Sum(const Four& v) {
    return (v[0] + v[1]) + (v[2] + v[3]);
}

}  // namespace

void BoundedImpulses::Init(std::size_t nbCoordinates) {
    rows_.clear();
    contacts_.clear();
    blocks_.clear();
    nbDrives_ = 0;
    haveStopsJammed_ = false;
    changes_.assign((nbCoordinates + 3) / 4 * 4, 0.0);
}

void BoundedImpulses::SetResponse(std::span<Row> rows, const std::vector<ImpulseBlock>& blocks) {
    const std::size_t first = blocks_.size();
    std::ranges::copy_if(blocks, std::back_inserter(blocks_), [](const ImpulseBlock& block) {
        return std::ranges::any_of(block.rows, [](const Four& row) { return Sum(row * row) > 0.0; });
    });
    for (std::size_t k = 0; k < rows.size(); ++k) {
        rows[k].firstBlock = static_cast<int>(first);
        rows[k].nbBlocks = static_cast<int>(blocks_.size() - first);
        rows[k].place = static_cast<int>(k);
    }
}

void BoundedImpulses::SetResponse(Row& row, std::span<const double> values) {
    response_.clear();
    WriteRow(0, values, 0, response_);
    SetResponse({&row, 1}, response_);
}

void BoundedImpulses::AddContact(const Row (&rows)[3], const Manner& manner) {
    AddContactRows(rows, 3);
    contacts_.back().hasCone = true;
    contacts_.back().manner = manner;
}

void BoundedImpulses::AddContactRows(const Row* rows, int nbRows) {
    if (contacts_.empty()) nbDrives_ = rows_.size();
    contacts_.push_back({rows_.size(), nbRows, false});
    rows_.insert(rows_.end(), rows, rows + nbRows);
}

double BoundedImpulses::Multiply(const Row& a, const Row& b) const {
    double sum = 0.0;
    if (a.firstBlock == b.firstBlock && a.nbBlocks == b.nbBlocks) {  // rows of one contact, or the same row
        Four products{};
        for (const ImpulseBlock& own : GetBlocks(a))
            products += own.rows[a.place] * own.rows[b.place];
        return Sum(products);
    }
    for (const ImpulseBlock& own : GetBlocks(a)) {
        for (const ImpulseBlock& other : GetBlocks(b)) {
            if (own.place == other.place) sum += Sum(own.rows[a.place] * other.rows[b.place]);
        }
    }
    return sum;
}

double BoundedImpulses::MeasureSpeed(const Row& row) const {
    double speed = row.speed + row.softness * row.impulse;
    for (const ImpulseBlock& block : GetBlocks(row)) {
        for (int i = 0; i < 4; ++i)
            speed += block.rows[row.place][i] * changes_[block.place + i];
    }
    return speed;
}

void BoundedImpulses::Silence(Row& row) {
    for (int i = row.firstBlock; i < row.firstBlock + row.nbBlocks; ++i)
        blocks_[i].rows[row.place] = Four{};
    row.speed = row.softness = row.impulse = row.mass = row.way = row.gain = 0.0;
}

/// Whether bodies can only part by sliding, which their friction prevents: the harder they push, the harder it holds.
bool BoundedImpulses::IsJammed(const ContactResponse& response, double friction) {
    constexpr double rounding = 1e-6;
    const auto& [normal, coupling, t11, t12, t22] = response;
    const double a = coupling[0], b = coupling[1], sum = t11 + t22, determinant = t11 * t22 - t12 * t12;
    if (!(normal > 0.0) || !(sum > 0.0)) return false;
    // Friction for a push of one that keeps them from sliding; where they slide in one direction only, along that.
    const bool isPlane = determinant > rounding * sum * sum;
    const double f1 = isPlane ? (t22 * a - t12 * b) / determinant : a / sum,
                 f2 = isPlane ? (t11 * b - t12 * a) / determinant : b / sum;
    return std::hypot(f1, f2) <= friction && normal - f1 * a - f2 * b <= rounding * normal;
}

ContactResponse BoundedImpulses::MeasureResponse(const Row* rows) const {
    return {Multiply(rows[0], rows[0]),
            {Multiply(rows[0], rows[1]), Multiply(rows[0], rows[2])},
            Multiply(rows[1], rows[1]),
            Multiply(rows[1], rows[2]),
            Multiply(rows[2], rows[2])};
}

void BoundedImpulses::FindLaw(Contact& contact) {
    Row* rows = &rows_[contact.normal];
    ContactResponse response = MeasureResponse(rows);
    // Joints may let a body only slide along what it touches: however hard that pushes, it parts them no faster.
    constexpr double held = 1e-6;
    if (response.normal < held * (response.t11 + response.t22)) {
        std::for_each(rows, rows + 3, [&](Row& row) { Silence(row); });
        response = {};
    }
    ContactNormalLaw normal = contact.manner.normal;
    if (!contact.manner.isSpring && IsJammed(response, contact.manner.friction)) {
        normal.drive = normal.partingSpeed = 0.0;  // nothing drives the bodies apart
        normal.leastSpeed = std::min(normal.leastSpeed, 0.0);
    }
    response.normal += rows[0].softness;
    response.t11 += rows[1].softness;
    response.t22 += rows[2].softness;
    contact.law = {normal, contact.manner.friction, response};
    contact.law.creeping = contact.manner.creeping;
}

void BoundedImpulses::AddChange(const Row& row, double impulse, int first, std::span<double> y) const {
    const int end = first + static_cast<int>(y.size());
    for (const ImpulseBlock& block : GetBlocks(row)) {
        for (int i = 0; impulse != 0.0 && i < 4; ++i) {
            const int place = block.place + i;
            if (place >= first && place < end) y[place - first] += impulse * block.rows[row.place][i];
        }
    }
}

void BoundedImpulses::AddUpChanges() {
    std::ranges::fill(changes_, 0.0);
    for (const Row& row : rows_)
        AddChange(row, row.impulse, 0, changes_);
}

void BoundedImpulses::GatherSprings() {
    springs_.clear();
    for (std::size_t i = 0; i < rows_.size(); ++i) {
        if (rows_[i].IsSpring()) springs_.push_back(i);
    }
    springMatrix_.clear();
    for (const std::size_t i : springs_) {
        for (const std::size_t k : springs_)
            springMatrix_.push_back(Multiply(rows_[i], rows_[k]));
    }
}

/// `yielding`: how much more the springs give way than in a step. One that pulls along the row itself takes nothing
/// along: it holds on to what stands still.
double BoundedImpulses::ComputeResponseWithSprings(const Row& row, double yielding) {
    const std::size_t n = springs_.size();
    double response = Multiply(row, row);
    springFactor_ = springMatrix_;
    springResponses_.clear();
    for (std::size_t i = 0; i < n; ++i) {  // Cholesky
        double* own = &springFactor_[i * n];
        constexpr double along = 1.0 - 1e-9, loose = 1e30;
        const double common = Multiply(row, rows_[springs_[i]]);
        const bool isAlong = common * common >= along * Multiply(row, row) * own[i];
        own[i] += yielding * rows_[springs_[i]].softness + (isAlong ? loose * own[i] : 0.0);
        const double whole = own[i];
        for (std::size_t k = 0; k <= i; ++k) {
            const double* other = &springFactor_[k * n];
            const double left = own[k] - std::inner_product(own, own + k, other, 0.0);
            own[k] = i == k ? std::sqrt(std::max(left, 1e-12 * whole)) : left / other[k];
        }
        const double left = common - std::inner_product(springResponses_.begin(), springResponses_.end(), own, 0.0);
        springResponses_.push_back(left / own[i]);
        response -= springResponses_.back() * springResponses_.back();
    }
    return std::max(response, 0.0);
}

double BoundedImpulses::ComputeResponseOnWay(const Row& row, double way, double force, double h) {
    constexpr int nbRounds = 8;
    double response = Multiply(row, row);
    for (int round = 0; round < nbRounds && !springs_.empty() && way * force * response > 0.0; ++round) {
        const double nbSteps = std::max(std::sqrt(way / (force * response)) / h, 1.0);
        response = ComputeResponseWithSprings(row, 1.0 / (nbSteps * nbSteps));
    }
    return response;
}

BoundedImpulses::Outcome BoundedImpulses::Solve(const MotionSettings::Exactness& wanted) {
    if (contacts_.empty()) nbDrives_ = rows_.size();
    for (Row& row : rows_) {
        const double response = Multiply(row, row) + row.softness;
        row.mass = response > 1e-14 ? 1.0 / response : 0.0;
        // A contact that reaches to infinity must not spoil all others.
        constexpr double absurd = 1e30;
        if (!(response < absurd) || !(std::abs(row.speed) < absurd)) Silence(row);
    }
    for (Contact& contact : contacts_) {
        if (contact.hasCone) FindLaw(contact);
    }
    bool isSolved = Sweep(wanted) && !Contradict();
    haveStopsJammed_ = RelieveStops();
    if (haveStopsJammed_) isSolved &= Sweep(wanted);
    constexpr double much = 0.03;  // as a share of the speeds; sweeps that settle come far below it
    if (!contacts_.empty() && sweeps_.GetLastStir() > much * MeasureScale()) return SolveAtOnce();
    return isSolved ? eSettled : eContradicting;
}

/// For the sweeps, to a drive or another row.
void BoundedImpulses::HandOver(const Row& row, Impulses::Row& (Impulses::*add)()) {
    for (const ImpulseBlock& block : GetBlocks(row))
        sweeps_.AddBlock(block.place / 4)[0] = block.rows[row.place];
    sweeps_.Soften(0, row.softness);
    Impulses::Row& added = (sweeps_.*add)();
    added.speed = row.speed;
    added.lower = row.lower;
    added.upper = row.upper;
    added.impulse = row.impulse;
}

void BoundedImpulses::HandOver(const Contact& contact) {
    const Row* rows = &rows_[contact.normal];
    for (const ImpulseBlock& block : GetBlocks(*rows))
        std::ranges::copy(block.rows, sweeps_.AddBlock(block.place / 4));
    for (int k = 0; k < 3; ++k)
        sweeps_.Soften(k, rows[k].softness);
    Impulses::Contact& added = sweeps_.AddContact(contact.law, sweeps_.MeasureResponse());
    added.speed = Four{rows[0].speed, rows[1].speed, rows[2].speed};
    added.impulse = Four{rows[0].impulse, rows[1].impulse, rows[2].impulse};
}

/// False: the drives have no solution.
bool BoundedImpulses::Sweep(const MotionSettings::Exactness& wanted) {
    sweeps_.Begin(changes_.size() / 4);
    for (std::size_t i = 0; i < nbDrives_; ++i)
        HandOver(rows_[i], &Impulses::AddDrive);
    for (const Contact& contact : contacts_) {
        if (contact.hasCone) HandOver(contact);
        for (int k = 0; !contact.hasCone && k < contact.nbRows; ++k)
            HandOver(rows_[contact.normal + k], &Impulses::AddRow);
    }
    sweeps_.Solve(wanted, 0.0);
    for (std::size_t i = 0; i < nbDrives_; ++i)
        rows_[i].impulse = sweeps_.GetDrives()[i].impulse;
    std::size_t contact = 0, row = 0;
    for (const Contact& c : contacts_) {
        for (int k = 0; k < c.nbRows; ++k) {
            rows_[c.normal + k].impulse =
                c.hasCone ? sweeps_.GetContacts()[contact].impulse[k] : sweeps_.GetRows()[row++].impulse;
        }
        contact += c.hasCone;
    }
    AddUpChanges();
    return sweeps_.AreDrivesSolved();
}

/// Finds the impulses of `loneRows_` and what they change of y.
void BoundedImpulses::SweepAlone(const std::vector<char>* blocks, const MotionSettings::Exactness& wanted,
                                 std::vector<double>& y) {
    sweeps_.Begin(changes_.size() / 4);
    for (const LoneRow& lone : loneRows_) {
        for (const ImpulseBlock& block : GetBlocks(*lone.row)) {
            const auto place = static_cast<std::size_t>(block.place / 4);
            if (!blocks || (*blocks)[place]) sweeps_.AddBlock(place)[0] = block.rows[lone.row->place];
        }
        Impulses::Row& added = sweeps_.AddRow();
        added.speed = lone.speed;
        added.lower = lone.lower;
        added.upper = lone.upper;
    }
    sweeps_.Solve(wanted, 0.0);
    for (std::size_t i = 0; i < loneRows_.size(); ++i)
        loneRows_[i].impulse = sweeps_.GetRows()[i].impulse;
    y.resize(changes_.size());
    for (std::size_t i = 0; i < y.size(); ++i)
        y[i] = sweeps_.GetChange(i / 4)[i % 4];
}

/// End stops may hold a mechanism against each other, or throw it where others leave it no way. Then they push far
/// harder than they can move it, and whatever is not quite exact becomes a blow: so they give way a little. False: they
/// do not.
bool BoundedImpulses::RelieveStops() {
    constexpr double little = 1e-3;  // what is left of their energies where they all push, and how far they give way
    double apart = 0.0;
    stops_.clear();
    for (std::size_t i = 0; i < nbDrives_; ++i) {
        const bool isStop = (rows_[i].lower == 0.0) != (rows_[i].upper == 0.0) && rows_[i].softness == 0.0;
        if (isStop && rows_[i].impulse != 0.0) stops_.push_back(&rows_[i]);
    }
    if (stops_.size() < 2) return false;
    jump_.assign(changes_.size(), 0.0);
    for (const Row* stop : stops_) {
        apart += stop->impulse * stop->impulse * Multiply(*stop, *stop);
        AddChange(*stop, stop->impulse, 0, jump_);
    }
    if (!(std::inner_product(jump_.begin(), jump_.end(), jump_.begin(), 0.0) < little * apart)) return false;
    for (Row* stop : stops_)
        stop->softness += little * Multiply(*stop, *stop);
    return true;
}

/// Whether drives that know no bounds want different things, so that only their softness has brought them together.
bool BoundedImpulses::Contradict() const {
    constexpr double much = 1e-3;  // as a share of the speeds
    const double scale = MeasureScale();
    return std::any_of(rows_.begin(), rows_.begin() + static_cast<std::ptrdiff_t>(nbDrives_), [&](const Row& row) {
        const bool isFree = row.impulse > row.lower && row.impulse < row.upper;
        return isFree && row.mass > 0.0 &&
               Impulses::GetNegligibleSoftness(row.lower, row.upper) * std::abs(row.impulse) > much * scale * row.mass;
    });
}

void BoundedImpulses::AddJumpingRow(Row& row, const std::vector<char>& blocksWithMeanSpeed) {
    double gain = row.gain, response = 0.0;
    for (const ImpulseBlock& block : GetBlocks(row)) {
        const Four& own = block.rows[row.place];
        const double* y = &changes_[block.place];
        if (!blocksWithMeanSpeed[block.place / 4]) continue;
        gain += Sum(own * Four{y[0], y[1], y[2], y[3]});
        response += Sum(own * own);
    }
    if (row.mass > 0.0 && row.softness == 0.0 && response > 0.0)
        loneRows_.push_back({&row, -gain, -HUGE_VAL, HUGE_VAL});
}

bool BoundedImpulses::SolveJumps(const std::vector<char>& blocksWithMeanSpeed) {
    constexpr double slips = 1.0 - 1e-6;
    loneRows_.clear();
    for (Row& row : rows_)
        row.jump = 0.0;
    const auto isFree = [](const Row& row) { return row.impulse > row.lower && row.impulse < row.upper; };
    for (std::size_t i = 0; i < nbDrives_; ++i) {
        if (isFree(rows_[i])) AddJumpingRow(rows_[i], blocksWithMeanSpeed);
    }
    for (const Contact& contact : contacts_) {
        Row* rows = &rows_[contact.normal];
        if (!contact.hasCone || rows[0].impulse == 0.0) continue;
        if (!contact.manner.isSpring) AddJumpingRow(rows[0], blocksWithMeanSpeed);
        if (contact.manner.creeping.fullSpeed > 0.0) continue;
        if (std::hypot(rows[1].impulse, rows[2].impulse) > slips * contact.manner.friction * rows[0].impulse) continue;
        AddJumpingRow(rows[1], blocksWithMeanSpeed);
        AddJumpingRow(rows[2], blocksWithMeanSpeed);
    }
    if (std::ranges::all_of(loneRows_, [](const LoneRow& lone) { return lone.speed == 0.0; })) return false;
    SweepAlone(&blocksWithMeanSpeed, {1e-8, 50}, jump_);
    for (const LoneRow& lone : loneRows_)
        lone.row->jump = lone.impulse;
    return true;
}

bool BoundedImpulses::SolveWays(double h) {
    constexpr int nbSweeps = 5;
    bool isWanted = false;
    loneRows_.clear();
    const auto add = [&](Row& row) {
        double way = row.way, side = way > 0.0 ? 1.0 : way < 0.0 ? -1.0 : 0.0;
        bool isExact = false;
        if ((row.lower == 0.0) != (row.upper == 0.0)) {
            side = row.lower == 0.0 ? 1.0 : -1.0;
            isExact = row.impulse != 0.0 && side * way < 0.0;  // bounces, and gets farther than its speed tells
            if (!isExact) way -= h * MeasureSpeed(row);        // the others may push it as far as the stop
        }
        isWanted |= row.way != 0.0;
        if (side == 0.0) return;
        loneRows_.push_back(
            {&row, -way, side < 0.0 || isExact ? -HUGE_VAL : 0.0, side > 0.0 || isExact ? HUGE_VAL : 0.0});
    };
    for (std::size_t i = 0; i < nbDrives_; ++i)
        add(rows_[i]);
    for (const Contact& contact : contacts_) {
        Row* rows = &rows_[contact.normal];
        if (!contact.hasCone) {
            std::for_each(rows, rows + contact.nbRows, add);
            continue;
        }
        const double way = contact.manner.normal.ComputeCorrection(h, rows[0].impulse, MeasureSpeed(rows[0]));
        isWanted |= way > 0.0;
        loneRows_.push_back({rows, -way, 0.0, HUGE_VAL});
    }
    if (!isWanted) return false;
    for (Row& row : rows_)
        row.impulse = 0.0;
    SweepAlone(nullptr, {1e-9, nbSweeps}, changes_);
    for (const LoneRow& lone : loneRows_)
        lone.row->impulse = lone.impulse;
    return true;
}
