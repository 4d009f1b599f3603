// Lets clang-tidy look at this repository's code only, in a third of the time. Without this it also looks at
// every function of Qt and Boost again and again, to drop what it finds there. From version 21 on it does so
// by itself.
#include <clang-tidy/ClangTidyCheck.h>
#include <clang-tidy/ClangTidyModule.h>
#include <clang-tidy/ClangTidyModuleRegistry.h>

using namespace clang;
using namespace clang::tidy;

namespace {

/// Matches the whole source, before anything in it is matched, and leaves only its own parts to the others.
class OwnCode : public ClangTidyCheck {
public:
    using ClangTidyCheck::ClangTidyCheck;

    void registerMatchers(ast_matchers::MatchFinder* finder) override {
        finder->addMatcher(ast_matchers::translationUnitDecl().bind("source"), this);
    }

    void check(const ast_matchers::MatchFinder::MatchResult& source) override {
        std::vector<Decl*> own;
        for (auto* part : source.Context->getTranslationUnitDecl()->decls())
            if (!source.SourceManager->isInSystemHeader(part->getLocation()))
                own.push_back(part);
        source.Context->setTraversalScope(own);
    }
};

struct Module : ClangTidyModule {
    void addCheckFactories(ClangTidyCheckFactories& checks) override {
        checks.registerCheck<OwnCode>("velmo-own-code");
    }
};

const ClangTidyModuleRegistry::Add<Module> module("velmo", "");

} // namespace
