#include <unordered_set>

#include "FunctionGraph/VEQDynFunctionFactory.h"
#include "FunctionGraph/Values/VEQDynMathDenseMatrixFunction.h"
#include "FunctionGraph/Values/VEQDynMathDenseVectorFunction.h"
#include "Support/VEQTYVStream.h"

// What functions write of themselves, for diagnostics.

namespace {

/// What is still to be written: a character, or a function as it reads in its surroundings.
struct Piece {
    char character;
    const VEQDynFunction* function = nullptr;
    VEQDynOperationEnum surroundings = eNone;
    bool flag = false;  // in parentheses; inverted or negated
};

/// Writes a function piece by piece: `open(piece)` writes how a function begins and returns what follows. Nothing
/// recurses, so chains of any length are safe. A function that is used twice is written twice, so that a small graph
/// may have an endless text; it is cut.
template <class Open>
void WritePieces(VEQTYVStream& stream, const Piece& root, Open&& open) {
    constexpr int maxNbPieces = 1'000'000;
    std::vector<Piece> pieces{root};
    for (int n = 0; !pieces.empty(); ++n) {
        if (n == maxNbPieces) {
            stream << "...";
            return;
        }
        const Piece piece = pieces.back();
        pieces.pop_back();
        if (piece.function) {
            const std::vector<Piece> rest = open(piece);
            pieces.insert(pieces.end(), rest.rbegin(), rest.rend());
        } else {
            stream << piece.character;
        }
    }
}

/// How one types an operation. X, Y and Z are its arguments, P and Q the first two with parentheses around sums, and N
/// is what the second one negates.
const char* PatternOf(const VEQDynFunction& f, bool parenthesise) {
    switch (f.GetOperation()) {
        case eProduct:
            return "P * Q";
        case eDivision:
            return "(P / Q)";
        case eSum:
            if (f.Argument(1).GetOperation() == eMinus) return parenthesise ? "(X - N)" : "X - N";
            return parenthesise ? "(X + Y)" : "X + Y";
        case eMinus:
            return "-(X)";
        case eEqual:
            return "X = Y";
        case eLower:
            return "X < Y";
        case eLowerOrEqual:
            return "X <= Y";
        case eNot:
            return "!(X)";
        case eAnd:
            return "X && Y";
        case eOr:
            return "(X || Y)";
        case eIfThenElse:
            return "if(X, Y, Z)";
        case ePow:
            return "pow(X, Y)";
        case eAtan2:
            return "atan2(X, Y)";
        case eSqrt:
            return "sqrt(X)";
        case eLn:
            return "ln(X)";
        case eCos:
            return "cos(X)";
        case eSin:
            return "sin(X)";
        case eAcos:
            return "acos(X)";
        case eAsin:
            return "asin(X)";
        case eAbs:
            return "abs(X)";
        default:
            return "";
    }
}

std::vector<Piece> FillIn(const char* pattern, const VEQDynFunction& f) {
    std::vector<Piece> pieces;
    for (const char* c = pattern; *c; ++c) {
        if (*c >= 'X' && *c <= 'Z') {
            pieces.push_back({0, &f.Argument(*c - 'X')});
        } else if (*c == 'P' || *c == 'Q') {
            pieces.push_back({0, &f.Argument(*c - 'P'), eNone, true});
        } else if (*c == 'N') {
            pieces.push_back({0, &f.Argument(1).Argument(0), eNone, true});
        } else {
            pieces.push_back({*c});
        }
    }
    return pieces;
}

/// Terms that stand in the list of the surrounding sum or product; none when the function is a term itself.
std::vector<Piece> TermsOf(const Piece& piece) {
    const VEQDynFunction& f = *piece.function;
    const auto term = [&](int i, bool flag) { return Piece{0, &f.Argument(i), piece.surroundings, flag}; };
    const bool isInverse = piece.surroundings == eProduct && f.GetOperation() == eInverse;
    const bool isOpposite = piece.surroundings == eSum && f.GetOperation() == eMinus;
    if (isInverse || isOpposite) return {term(0, !piece.flag)};
    const bool isList = piece.surroundings == eProduct || piece.surroundings == eSum;
    if (!isList || f.GetOperation() != piece.surroundings) return {};
    // The inverse of a product has its factors the other way round.
    return {term(piece.flag ? 1 : 0, piece.flag), {' '}, term(piece.flag ? 0 : 1, piece.flag)};
}

/// For texts in quotation marks.
VEQTYVString Escaped(const VEQTYVString& text) {
    std::string escaped;
    for (const char c : text.GetText()) {
        if (c == '"' || c == '\\') escaped += '\\';
        escaped += c;
    }
    return escaped;
}

struct Look {
    const char* fillColor;
    const char* color;
    const char* style = "\"dashed\"";
    const char* shape = "\"box\"";
};

Look LookOf(const VEQDynFunction& f, bool isRoot) {
    const bool isVariable = f.GetOperation() == eVariable;
    const bool isParameter = f.GetName().find("_P_") == 0;
    const char* color = f.IsConstant() ? "cyan" : isParameter ? "lightyellow" : isVariable ? "lightgreen" : "red";
    Look look{color, color};
    if (isRoot) look = {.fillColor = "grey", .color = "\"black\"", .shape = "diamond"};
    if (!isRoot && isVariable && !isParameter) look.shape = "ellipse";
    if (f.GetNameSetByUser()) {
        look.style = "\"filled\"";
        look.color = "\"black\"";
    }
    return look;
}

}  // namespace

void VEQDynFunction::Write(VEQTYVStream& stream, bool parenthesise) const {
    WritePieces(stream, {0, this, eNone, parenthesise}, [&stream](const Piece& piece) {
        const VEQDynFunction& f = *piece.function;
        if (f.operation_ == eVariable) stream << f.GetName();
        if (f.operation_ == eConstant && f.type_ == eReal) f.PrintResult(stream);
        return FillIn(PatternOf(f, piece.flag), f);
    });
}

VEQTYVStream& operator<<(VEQTYVStream& stream, const VEQDynFunction& function) {
    WritePieces(stream, {0, &function}, [&stream](const Piece& piece) {
        std::vector<Piece> pieces = TermsOf(piece);
        if (!pieces.empty()) return pieces;

        const VEQDynFunction& f = *piece.function;
        if (piece.flag) stream << (piece.surroundings == eProduct ? "Inverse(" : "Opposite(");
        if (f.nbArguments_ == 0) {
            f.StreamResultOnly(stream);
        } else {
            stream << f.GetName() << "(";
            for (int i = 0; i < f.nbArguments_; ++i) {
                if (i > 0) pieces.insert(pieces.end(), {{','}, {' '}});
                pieces.push_back({0, &f.Argument(i), f.operation_});
            }
            pieces.push_back({')'});
        }
        if (piece.flag) pieces.push_back({')'});
        return pieces;
    });
    return stream;
}

VEQTYVStream& VEQDynFunction::StreamResultOnly(VEQTYVStream& stream) const {
    return StreamResult(stream, GetName());
}

VEQTYVStream& VEQDynFunction::StreamResult(VEQTYVStream& stream, const VEQTYVString& name) const {
    switch (type_) {
        case eReal:
            stream << name << "(";
            PrintResult(stream);
            return stream << ")";
        case eMatrix3x3:
        case eVector3:
        case ePlacement:
            if (ResultIsZero() && type_ != ePlacement) return stream << "ZERO";
            if (ResultIsOne()) return stream << "ONE";
            break;
        case eMathDenseVector:
            return stream << static_cast<const VEQDynMathDenseVectorFunction&>(*this).GetResult();
        case eMathDenseMatrix:
            return stream << static_cast<const VEQDynMathDenseMatrixFunction&>(*this).GetResult();
        case eQuaternion:
        case eDAEFormulationEnum:
        case ePair:
        case eTuple:
        case eArray:
        case eSkinParam:
            return stream << "c" << index_;
        default:
            break;
    }
    PrintResult(stream);
    return stream;
}

void VEQDynFunction::StreamGraph(VEQTYVStream& stream) const {
    /// Lists every function once, after its arguments.
    struct Listing final : VEQDynFunctionVisitor {
        bool PreVisit(VEQDynFunction& f) override { return !seen.insert(&f).second; }
        void Visit(VEQDynFunction&) override {}
        bool VisitArguments(VEQDynFunction&) override { return true; }
        bool EndVisit(VEQDynFunction& f) override { return VisitLeaf(f); }
        bool VisitLeaf(VEQDynFunction& f) override {
            functions.Append(VEQDynFunctionPtr<VEQDynFunction>(&f));
            return true;
        }
        std::unordered_set<const VEQDynFunction*> seen;
        VEQDynFunctionFactory::Functions functions;
    } listing;
    const_cast<VEQDynFunction*>(this)->Accept(listing);
    factory_.StreamGraph(listing.functions, stream);
}

void VEQDynFunctionFactory::StreamGraph(const Functions& functions, VEQTYVStream& stream) const {
    stream << "digraph G {\n";
    for (int i = 0; i < functions.Size(); ++i) {
        const VEQDynFunction& f = *functions[i];
        const bool isRoot = i == functions.Size() - 1;
        const char* type = TYVDynGetStringVEQDynFunctionTypeEnum(f.type_);
        const char* operation = TYVDynGetStringVEQDynOperationEnum(f.operation_);
        const VEQTYVString name = Escaped(f.GetName());
        const Look look = LookOf(f, isRoot);

        stream << "f" << f.index_ << "[label=\"";
        if (f.operation_ != eVariable) {
            stream << type << "\\n" << operation;
            if (f.GetNameSetByUser()) stream << "\n" << name;
            stream << "[Idx=" << f.index_ << "]" << (f.isZero_ ? "\\nZero" : f.isOne_ ? "\\nOne" : "") << "\\n";
        }
        f.StreamResult(stream, name) << "\"";
        stream << ",fillcolor=" << look.fillColor << ",color=" << look.color << ",style=" << look.style
               << ",shape=" << look.shape << ",VEQDynFunctionType=" << type << ",VEQDynOperationEnum=" << operation
               << ",VEQDynValue=\"";
        f.StreamResult(stream, name) << "\"";
        if (f.GetNameSetByUser()) stream << ",VEQDynUserName=\"" << name << "\"";
        stream << "]\n";
    }
    for (const auto& f : functions) {
        for (int i = 0; i < f->nbArguments_; ++i)
            stream << "f" << f->index_ << " -> f" << f->Argument(i).index_ << "[label=\"" << i << "\"]\n";
    }
    stream << "}\n";
}

void VEQDynFunctionFactory::PrintFunctions(VEQTYVStream& stream) const {
    for (const auto& f : GetFunctionByName("")) {  // which is in every name
        if (f->operation_ != eVariable) continue;
        stream << "VARIABLE " << f->GetName() << "( " << TYVDynGetStringVEQDynFunctionTypeEnum(f->type_) << ":"
               << f->index_ << ") = ";
        f->PrintResult(stream);
        stream << "\n";
    }
}
