/*
 * Builds formulas with a factory and checks their values, derivatives, integrals, printed text and
 * simplified forms against results worked out by hand or by difference quotients. A fixture gives
 * each test a factory of its own with the variables x and y; a formula is evaluated by setting
 * both variables and then asking its root for the value. Equal formulas are one object, so some
 * tests compare pointers where others compare numbers within a bound. Integrals are either closed
 * forms or quadratures, told apart by whether the printed text contains the word "integral".
 */
#include <TYVDynamics/VEQKJFactory.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <numbers>

#include "Support/VEQKJSymbolicTransformations.h"

namespace {

using Formula = VEQKJFactory::Formula;

// f has to stand before x and y: members are initialized in the order of their declaration, and f
// creates both variables.
struct Formulas : testing::Test {
    VEQKJFactory f;
    VEQKJVariable* x = f.CreateVariable();
    VEQKJVariable* y = f.CreateVariable();

    Formulas() {
        x->SetName("x");
        y->SetName("y");
    }

    Formula C(double value) { return f.CreateRealConstant(value); }
    Formula Line(double slope, double offset) { return f.CreateSum(f.CreateProduct(C(slope), x), C(offset)); }
    /// low up to the switch, high from there on.
    Formula Step(double at, Formula low, Formula high) { return f.CreateIfThenElse(f.CreateLess(x, C(at)), low, high); }

    // Leaves both variables set. A call without yValue puts y back to 0.7 rather than keeping its
    // last value, so a test that needs another y has to pass it each time.
    double At(Formula formula, double xValue, double yValue = 0.7) {
        x->SetValue(xValue);
        y->SetValue(yValue);
        return formula->Eval();
    }
    std::string Print(Formula formula) {
        VEQTYVString text;
        VEQKJEquationPrinter::Print(text, *formula);
        return text.GetText();
    }
};

// The modulo rounds the quotient down: 3 leaves 3 - 4 * 0.7 = 0.2, and -3 leaves -3 + 5 * 0.7 =
// 0.5, where std::fmod would give -0.2. Integrals start at 0, and x in the integrand is the place
// of integration, not the outer x: the sine of 0.7 s² up to x y = 0.21 gives about 0.7 * 0.21³ / 3
// = 0.00216. The last case integrates twice, which divides by y² = 0.49.
TEST_F(Formulas, EveryOperationHasItsValueAndItsDerivatives) {
    const struct {
        Formula formula;
        double value;  // for x = 0.3 and y = 0.7
    } cases[] = {
        {f.CreateSum(x, y), 1.0},
        {f.CreateDifference(x, y), -0.4},
        {f.CreateProduct(x, y), 0.21},
        {f.CreateQuotient(x, y), 0.3 / 0.7},
        {f.CreatePower(x, y), std::pow(0.3, 0.7)},
        {f.CreatePower(x, C(3)), 0.027},
        {f.CreatePower(C(2), x), std::exp2(0.3)},
        {f.CreateAtan2(x, y), std::atan2(0.3, 0.7)},
        {f.CreateAtan2(f.CreateUnaryOperator(eKJNegation, x), f.CreateDifference(x, y)), std::atan2(-0.3, -0.4)},
        {f.CreateMod(f.CreateProduct(x, C(10)), y), 0.2},
        {f.CreateMod(f.CreateProduct(x, C(-10)), y), 0.5},
        {f.CreateMax(x, f.CreateProduct(y, y)), 0.49},
        {f.CreateAbs(f.CreateDifference(x, y)), 0.4},
        {f.CreateSqrt(f.CreateSum(f.CreateProduct(x, x), y)), std::sqrt(0.79)},
        {f.CreateExp(f.CreateProduct(x, y)), std::exp(0.21)},
        {f.CreateLn(f.CreateProduct(x, y)), std::log(0.21)},
        {f.CreateSin(f.CreateProduct(x, y)), std::sin(0.21)},
        {f.CreateCos(f.CreateProduct(x, y)), std::cos(0.21)},
        {f.CreateTan(f.CreateProduct(x, y)), std::tan(0.21)},
        {f.CreateAsin(f.CreateProduct(x, y)), std::asin(0.21)},
        {f.CreateAcos(f.CreateProduct(x, y)), std::acos(0.21)},
        {f.CreateIfThenElse(f.CreateLess(x, y), f.CreateProduct(x, x), y), 0.09},
        {f.CreateIfThenElse(f.CreateAnd(f.CreateLess(x, y), f.CreateNot(f.CreateEqual(x, C(0.5)))), x, y), 0.3},
        {f.CreateIfThenElse(f.CreateOr(f.CreateLessEqual(y, x), f.CreateLessEqual(x, C(0.2))), x, y), 0.7},
        {f.CreateIntegral(f.CreateSin(f.CreateProduct(x, f.CreateProduct(x, y))), x, f.CreateProduct(x, y)),
         0.0021607529155623453},
        {f.CreateIntegral(f.CreateExp(f.CreateProduct(x, y)), x, x, 2), (std::exp(0.21) - 1 - 0.21) / 0.49},
    };
    // A central difference is wrong by the order of h² = 1e-10, and rounding adds about 1e-16 / h
    // = 1e-11, so a bound of 1e-8 leaves room. No case has a jump or kink within reach of h, where
    // the quotient would be no derivative.
    const double h = 1e-5;
    for (const auto& [formula, value] : cases) {
        EXPECT_NEAR(At(formula, 0.3, 0.7), value, 1e-13) << Print(formula);
        const double byX = (At(formula, 0.3 + h, 0.7) - At(formula, 0.3 - h, 0.7)) / (2 * h);
        const double byY = (At(formula, 0.3, 0.7 + h) - At(formula, 0.3, 0.7 - h)) / (2 * h);
        EXPECT_NEAR(At(formula->Differentiate(x), 0.3, 0.7), byX, 1e-8) << "d/dx of " << Print(formula);
        EXPECT_NEAR(At(formula->Differentiate(y), 0.3, 0.7), byY, 1e-8) << "d/dy of " << Print(formula);
    }
}

TEST_F(Formulas, KinksHaveDerivativesToo) {
    // At the origin the chain rule gives x / sqrt(x² + y²) = 0 / 0; the derivative has to be 0
    // there, not NaN.
    const Formula norm = f.CreateSqrt(f.CreateSum(f.CreateProduct(x, x), f.CreateProduct(y, y)));
    EXPECT_EQ(At(norm->Differentiate(x), 0.0, 0.0), 0.0);
    EXPECT_EQ(At(f.CreateAbs(x)->Differentiate(x), 0.0), 0.0);
    EXPECT_EQ(At(f.CreateAbs(x)->Differentiate(x), -2.0), -1.0);
    // A radicand that rounding has pushed slightly below zero counts as zero.
    EXPECT_EQ(At(f.CreateSqrt(x), -1e-17), 0.0);
    EXPECT_EQ(At(f.CreatePower(f.CreateProduct(x, x), C(0.5))->Differentiate(x), 0.0), 0.0);
    // The outer slope is infinite at cos(0) = 1 and the inner one is 0; their product has to come
    // out as 0.
    EXPECT_EQ(At(f.CreateAcos(f.CreateCos(x))->Differentiate(x), 0.0), 0.0);
    // This is min(1, x), written as -max(-1, -x). At x = 2 it is held at 1, where asin has an
    // infinite slope but the cap has slope 0.
    const Formula capped =
        f.CreateUnaryOperator(eKJNegation, f.CreateMax(C(-1), f.CreateUnaryOperator(eKJNegation, x)));
    EXPECT_EQ(At(f.CreateAsin(capped)->Differentiate(x), 2.0), 0.0);
}

TEST_F(Formulas, EqualFormulasAreOneObject) {
    const Formula a = f.CreateProduct(C(2), f.CreateSin(x));
    // Compares addresses, so it holds only if the factory finds the product and the sine that it
    // made before.
    EXPECT_EQ(a, f.CreateProduct(C(2), f.CreateSin(x)));
    EXPECT_NE(a, f.CreateProduct(C(2), f.CreateSin(y)));
    EXPECT_EQ(f.CreateDifference(C(1), C(1)), f.GetZero());
    EXPECT_EQ(C(-0.0), f.GetZero());
    // NaN is unequal even to itself, so a search by plain comparison would never find the first
    // constant. Sign and payload must not matter either.
    EXPECT_EQ(C(std::nan("")), C(-std::nan("1")));
    // Variables are the exception: two of them stay distinct although nothing but their identity
    // tells them apart.
    EXPECT_NE(static_cast<Formula>(f.CreateVariable()), f.CreateVariable());
    const Formula wave = f.CreateSin(f.CreateProduct(x, x));
    EXPECT_EQ(wave->Integrate(x), wave->Integrate(x));
    // The derivative has to be the integrand itself, not just a formula of equal value, and also
    // after two integrations.
    EXPECT_EQ(wave->Integrate(x)->Differentiate(x), wave);
    EXPECT_EQ(wave->Integrate(x)->Integrate(x)->Differentiate(x)->Differentiate(x), wave);
}

// The values come from simple areas: x, 1 and 3 - x over three ranges of length 1 give 0.5 + 1 +
// 0.5 = 2, and the jump at 0.4995 gives 0.4995 + 3 * 0.5005 = 2.001. For the sine of slope 1e-7 a
// quadrature is expected: the closed form (1 - cos 2e-7) / 1e-7 loses so many digits to
// cancellation that it could miss the bound of 1e-10.
TEST_F(Formulas, AnIntegralDifferentiatesBackAndHasTheValueThatPaperGives) {
    const Formula ramp = f.CreateMax(C(0), f.CreateDifference(x, C(1)));
    const Formula bump = f.CreateProduct(f.CreateProduct(x, f.CreateDifference(C(3), x)), y);
    const struct {
        Formula formula;
        double from, to;
        double value;  // of the integral between the two, for y = 0.7
        bool closed;
    } cases[] = {
        {C(5), 0, 2, 10, true},
        {y, 1, 3, 1.4, true},
        {x, -1, 3, 4, true},
        {bump, 0, 3, 0.7 * 4.5, true},
        {f.CreatePower(Line(2, -1), C(3)), 0, 2, 10, true},
        {f.CreatePower(Line(1, 1), C(-1)), 0, 1, std::numbers::ln2, true},
        {f.CreateQuotient(y, Line(2, 1)), 0, 1, 0.35 * std::log(3), true},
        {f.CreatePower(f.CreateSum(f.CreateProduct(x, x), C(1)), C(2)), 0, 1, 28.0 / 15, true},
        {f.CreateSum(f.CreateSin(Line(3, 1)), f.CreateCos(Line(-2, 0))), 0, 1,
         (std::cos(1) - std::cos(4)) / 3 + std::sin(2) / 2, true},
        {f.CreateExp(Line(-0.5, 1)), 0, 2, 2 * (std::numbers::e - 1), true},
        {f.CreateAbs(Line(1, -1)), 0, 3, 2.5, true},
        {ramp, 0, 3, 2, true},
        {Step(1, x, Step(2, C(1), Line(-1, 3))), 0, 3, 2, true},
        {f.CreateIfThenElse(f.CreateLess(y, C(0.5)), x, C(2)), 0, 3, 6, true},
        {f.CreateIfThenElse(f.CreateAnd(f.CreateLess(C(2.4), x), f.CreateLess(x, C(2.41))), C(1), C(0)), 0, 5, 0.01,
         true},
        {f.CreateIfThenElse(f.CreateOr(f.CreateLess(x, C(1)), f.CreateNot(f.CreateLess(x, C(4.99)))), C(1), C(0)), 0, 5,
         1.01, true},
        // by quadrature
        {f.CreateProduct(x, f.CreateSin(x)), 0, std::numbers::pi, std::numbers::pi, false},
        {f.CreateSin(f.CreateProduct(y, x)), 0, 2, (1 - std::cos(1.4)) / 0.7, false},
        {f.CreateSin(Line(1e-7, 0)), 0, 2, 2e-7, false},
        {f.CreateSqrt(x), 0, 4, 16.0 / 3, false},
        {Step(1, C(0), f.CreateQuotient(C(1), f.CreateProduct(x, x))), 0.5, 2, 0.5, false},
        {Step(-1, f.CreateQuotient(C(1), f.CreateProduct(x, x)),
              Step(1, C(1), f.CreateQuotient(C(1), f.CreateProduct(x, x)))),
         -2, 2, 3, false},
        {f.CreateLn(x), 0, 1, -1, false},
        {f.CreateExp(f.CreateProduct(x, f.CreateUnaryOperator(eKJNegation, x))), -40, 40, std::sqrt(std::numbers::pi),
         false},
        {f.CreateIfThenElse(f.CreateLess(f.CreateProduct(x, x), C(2)), C(1), C(3)), 0, 2, 6 - 2 * std::numbers::sqrt2,
         false},
        // A jump just before the middle, where no node of the halved range lies beyond it.
        {f.CreateIfThenElse(f.CreateLess(f.CreateProduct(x, x), C(0.4995 * 0.4995)), C(1), C(3)), 0, 1, 2.001, false},
    };
    for (const auto& [formula, from, to, value, closed] : cases) {
        const Formula integral = formula->Integrate(x);
        EXPECT_EQ(Print(integral).find("integral") == std::string::npos, closed) << Print(integral);
        // Only the difference between the two ends counts, so a constant added to the integral
        // does no harm. The bound is relative for values above 1 and absolute below.
        EXPECT_NEAR(At(integral, to) - At(integral, from), value, 1e-10 * std::max(1.0, std::abs(value)))
            << Print(formula) << " gives " << Print(integral);
        // This place is off the jumps and kinks of all cases, for instance at 1.11 where the
        // switch is at 1 and the range is 0 to 3. The difference quotient below needs that.
        const double place = from + 0.37 * (to - from);
        EXPECT_NEAR(At(integral->Differentiate(x), place), At(formula, place), 1e-12) << Print(formula);
        // The second integral belongs to the first.
        const double h = 1e-4;
        const Formula second = integral->Integrate(x);
        EXPECT_NEAR((At(second, place + h) - At(second, place - h)) / (2 * h), At(integral, place),
                    1e-7 * std::max(1.0, std::abs(At(integral, place))))
            << Print(second);
    }
}

TEST_F(Formulas, AQuadratureDoesNotDependOnWhatWasAskedBefore) {
    const Formula formula = f.CreateSin(f.CreateProduct(y, f.CreateProduct(x, x)))->Integrate(x);
    const double first = At(formula, 7.3, 0.2);
    At(formula, 2.0, 0.2);
    At(formula, 7.3, 0.3);
    At(formula, -5.5, 0.2);
    // Equal to the last bit, although other limits and another y came in between.
    EXPECT_EQ(At(formula, 7.3, 0.2), first);
    // sin(y x²) is the same for x and -x, so its integral from 0 changes only its sign.
    EXPECT_NEAR(At(formula, -7.3, 0.2), -first, 1e-14);
    EXPECT_TRUE(std::isnan(At(formula, INFINITY)));
    // An integral within an integral, over the same variable: ∫₀³ s ∫₀ˢ sin(r²) dr ds.
    const Formula outer = f.CreateProduct(x, f.CreateSin(f.CreateProduct(x, x))->Integrate(x))->Integrate(x);
    // Integration by parts gives the expected value without nesting: with F(s) the inner integral,
    // ∫₀³ s F(s) ds = 4.5 F(3) - 0.5 ∫₀³ s² sin(s²) ds. Here area is F(3) and moment is the last
    // integral.
    const double area = At(f.CreateSin(f.CreateProduct(x, x))->Integrate(x), 3.0);
    const double moment =
        At(f.CreateProduct(f.CreateProduct(x, x), f.CreateSin(f.CreateProduct(x, x)))->Integrate(x), 3.0);
    EXPECT_NEAR(At(outer, 3.0), 4.5 * area - 0.5 * moment, 1e-11);
}

TEST_F(Formulas, LongTablesAreIntegratedPieceByPiece) {
    Formula table = C(0);
    double sum = 0.0;
    // Runs backwards so that the smallest switch ends up outermost and is tested first: at x =
    // 0.025 the first test to hold is x < 0.03, which gives 3. Each value covers a width of 0.01,
    // and from 20 on the table is 0, so the limit 30 takes in the whole sum.
    for (int i = 2000; i > 0; --i) {
        table = Step(0.01 * i, C(i % 7), table);
        sum += 0.01 * (i % 7);
    }
    EXPECT_NEAR(At(table->Integrate(x), 30.0) - At(table->Integrate(x), 0.0), sum, 1e-9);
}

/// Pulses of 10 ms every 10 s, for more than an hour. Of what has too many jumps the value is not precise, and says so.
TEST_F(Formulas, QuadraturesFindShortPulsesForHours) {
    const Formula pulses = f.CreateIfThenElse(f.CreateLess(f.CreateMod(x, C(10)), C(0.01)), C(1), C(0))->Integrate(x);
    testing::internal::CaptureStdout();
    // Pulses begin at 0, 10 and so on up to 5000: 501 of them, each with an area of 0.01.
    EXPECT_NEAR(At(pulses, 5005.0), 5.01, 1e-9);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "");
    testing::internal::CaptureStdout();
    // The integrand grows without bound just after each multiple of 0.7, so its integral has no
    // finite value. The two evaluations together have to print exactly one line.
    const Formula pole = f.CreateQuotient(C(1), f.CreateMod(x, C(0.7)))->Integrate(x);
    At(pole, 3.0);
    At(pole, 4.0);
    const std::string text = testing::internal::GetCapturedStdout();
    EXPECT_EQ(std::count(text.begin(), text.end(), '\n'), 1) << text;
}

TEST_F(Formulas, NobodyIntegratesWithoutEnd) {
    // 170 repeated integrations are still accepted; 171, zero and negative counts give null
    // instead of a formula.
    EXPECT_NE(f.CreateIntegral(f.CreateSin(x), x, x, 170), nullptr);
    for (const int times : {0, -1, 171, std::numeric_limits<int>::max()})
        EXPECT_EQ(f.CreateIntegral(f.CreateSin(x), x, x, times), nullptr);
}

/// What x + x²/2 gives each time: the root of 1 + 2 x + x² is 1 + x.
TEST_F(Formulas, IntegralsOfIntegralsCostTheSumOfThem) {
    Formula nested = f.CreateSum(x, f.CreateProduct(C(0.5), f.CreateProduct(x, x)));
    // If each value of an integrand started the integrals inside it anew, the work would multiply
    // at each of the 20 levels.
    for (int i = 0; i < 20; ++i)
        nested = f.CreateIntegral(f.CreateSqrt(f.CreateSum(C(1), f.CreateProduct(C(2), nested))), x, x);
    // The places have to stay above -1: below it the root would be -(1 + x), and the formula would
    // no longer reproduce itself.
    for (const double place : {0.7, 5.3, -0.6})
        EXPECT_NEAR(At(nested, place), place + 0.5 * place * place, 1e-10);
    // With a limit that goes ahead of the variable: ∫₀¹ (1 − cos 2s) ds.
    const Formula ahead = f.CreateIntegral(f.CreateSin(x), x, f.CreateProduct(C(2), x))->Integrate(x);
    EXPECT_NEAR(At(ahead, 1.0), 1.0 - 0.5 * std::sin(2.0), 1e-12);
}

TEST_F(Formulas, SharedPartsAreComputedOnceAndLongSumsNeedNoStack) {
    Formula doubled = x;
    // Each round uses the previous sum twice, so 200 objects stand for 2^200 terms. Work that
    // followed each use separately would not end.
    for (int i = 0; i < 200; ++i)
        doubled = f.CreateSum(doubled, doubled);
    EXPECT_EQ(At(doubled, 1.0), std::exp2(200));
    EXPECT_EQ(At(doubled->Differentiate(x), 1.0), std::exp2(200));
    // The integral is 2^200 x² / 2, which is 2^201 at x = 2.
    EXPECT_EQ(At(doubled->Integrate(x), 2.0), std::exp2(201));
    // Written out in full the text would name x 2^200 times, so the printer has to limit it; the
    // test allows just under 2 MiB.
    EXPECT_LT(Print(doubled).size(), 2u << 20);

    // A chain 100000 levels deep, too long for one nested call per level on a usual stack. After
    // the first x, half of the terms are x and half are x y, so at x = y = 1 the sum is 100001,
    // its derivative by y 50000 and its integral over x 100001 / 2.
    Formula sum = x;
    for (int i = 0; i < 100000; ++i)
        sum = f.CreateSum(sum, i % 2 ? x : f.CreateProduct(x, y));
    EXPECT_NEAR(At(sum, 1.0, 1.0), 100001, 1e-6);
    EXPECT_NEAR(At(sum->Differentiate(y), 1.0, 1.0), 50000, 1e-6);
    EXPECT_NEAR(At(sum->Integrate(x), 1.0, 1.0), 50000.5, 1e-6);
    EXPECT_NEAR(At(sum->ReplaceVar(y, x), 1.0), 100001, 1e-6);
}

TEST_F(Formulas, VariablesAreListedAndReplacedAllAtOnce) {
    const Formula formula = f.CreateSum(f.CreateProduct(y, x), f.CreateCos(f.CreateProduct(x, x))->Integrate(x));
    // In the order of first appearance, y before x.
    EXPECT_EQ(formula->GetPresentVariables(), (std::vector<VEQKJVariable*>{y, x}));
    VEQKJVariable** variables = nullptr;
    ASSERT_EQ(formula->FindPresentVariables(variables), 2);
    EXPECT_EQ(variables[1], x);
    // The array belongs to the caller, who releases it with std::free.
    std::free(variables);
    // Even for a count of 0 the pointer has to be written: it still holds the array just released,
    // and it is released again below.
    EXPECT_EQ(C(3)->FindPresentVariables(variables), 0);
    std::free(variables);

    VEQKJFactory other;
    // Both replacements have to happen in one pass. Replacing x by y first and then y by x would
    // give x / (x + 1).
    const Formula swapped = other.CloneExpression(f.CreateQuotient(x, f.CreateSum(y, C(1))), {{x, y}, {y, x}});
    EXPECT_EQ(&swapped->GetFactory(), &other);
    EXPECT_EQ(Print(swapped), "y / (x + 1)");
    // The place of integration is nobody else's variable.
    const Formula area = f.CreateSin(f.CreateProduct(f.CreateProduct(x, x), y))->Integrate(x);
    const double expected = At(area, 1.2, 1.2);
    // Only the y of the integrand becomes the outer x, which is 1.2 as in the line above; it must
    // not be mixed up with the place of integration.
    EXPECT_EQ(At(area->ReplaceVar(y, x), 1.2), expected);
    // The new expression contains y and an integral itself. Its y is not replaced again, and the
    // two places of integration have to stay apart.
    EXPECT_NEAR(At(area->ReplaceVar(y, area), 1.2, 0.5), At(area, 1.2, At(area, 1.2, 0.5)), 1e-14);
}

TEST_F(Formulas, ArePrintedAsTyped) {
    // As an operand of a power the negation needs parentheses, since "-x ^ 2" is the negation of x
    // ^ 2.
    const Formula minusX = f.CreateUnaryOperator(eKJNegation, x);
    const struct {
        Formula formula;
        const char* text;
    } cases[] = {
        {f.CreateProduct(f.CreateSum(x, C(0.1)), y), "(x + 0.1) * y"},
        {f.CreateDifference(x, f.CreateDifference(y, C(-2))), "x - (y - -2)"},
        {f.CreatePower(minusX, C(2)), "(-x) ^ 2"},
        {f.CreateUnaryOperator(eKJNegation, f.CreatePower(x, C(2))), "-x ^ 2"},
        {f.CreateQuotient(x, f.CreateProduct(x, y)), "x / (x * y)"},
        {f.CreateIfThenElse(f.CreateAnd(f.CreateLess(x, y), f.CreateNot(f.CreateEqual(x, C(1)))), x, f.CreateAbs(y)),
         "if(x < y and not(x = 1), x, abs(y))"},
        {f.CreateSin(f.CreateProduct(x, x))->Integrate(x), "integral(sin(s1 * s1), s1, x)"},
    };
    for (const auto& [formula, text] : cases)
        EXPECT_EQ(Print(formula), text);
    VEQTYVString text = "law: ";
    VEQKJEquation* equation = f.AddEquation(x, eKJEquality, f.GetZero());
    // Printing appends, so the text already there stays in front.
    VEQKJEquationPrinter::Print(text, *equation);
    EXPECT_STREQ(text.str(), "law: x = 0");
    // Read before the removal, after which the equation must not be used; the id then finds
    // nothing.
    const int id = equation->GetId();
    f.RemoveEquation(equation);
    EXPECT_EQ(f.GetEquation(id), nullptr);
}

TEST_F(Formulas, AreRewrittenForReaders) {
    const struct {
        Formula formula;
        const char* text;
    } cases[] = {
        {f.CreateSum(x, x), "2 * x"},
        {f.CreateProduct(f.CreateProduct(C(2), x), f.CreateProduct(x, C(-3))), "-6 * x ^ 2"},
        {f.CreateSum(y, f.CreateQuotient(f.CreateProduct(C(-3), x), C(2))), "y - 1.5 * x"},
        {f.CreateSin(f.CreateDifference(f.CreateProduct(C(3), x), x)), "sin(2 * x)"},
        {f.CreateDifference(f.CreateProduct(x, C(2)), f.CreateProduct(C(2), x)), "0"},
    };
    VEQKJSymbolicTransformations* transformations = VEQCreateKJSymbolicTransformations(f);
    // Without an equation to work on, Run returns 1; below, 0 means success.
    EXPECT_EQ(transformations->Run(), 1);
    for (const auto& [formula, text] : cases) {
        VEQKJEquation* equation = f.AddEquation(formula, eKJFormula);
        transformations->SetEquation(equation->GetId());
        EXPECT_EQ(transformations->Run(), 0);
        // The root is asked for after the run, because the rewritten formula is found in the
        // equation and not in the formula passed to it.
        EXPECT_EQ(Print(equation->GetRoot()), text);
    }
    VEQRemove(transformations);
}

TEST_F(Formulas, NothingComesOfNothing) {
    // A null operand makes the result null, so a failure inside a nested expression reaches the
    // outermost call.
    EXPECT_EQ(f.CreateSum(x, nullptr), nullptr);
    EXPECT_EQ(f.CreateIfThenElse(nullptr, x, y), nullptr);
    // eKJSum takes two operands and is refused as a unary operator.
    EXPECT_EQ(f.CreateUnaryOperator(eKJSum, x), nullptr);
    EXPECT_EQ(f.CloneExpression(nullptr), nullptr);
    EXPECT_EQ(f.AddEquation(nullptr, eKJFormula), nullptr);
}

}  // namespace
