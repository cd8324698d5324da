#pragma once

#include <functional>
#include <memory>
#include <vector>

class DisposeBag;

/// The end of a subscription, an observation or a planned task. Dropping it changes nothing:
/// only `dispose()` or a DisposeBag ends what it stands for, once.
class Disposable {
public:
    Disposable() = default;
    explicit Disposable(std::function<void()> end);

    void dispose() const;
    void disposedBy(DisposeBag& bag) const;

private:
    struct End;
    std::shared_ptr<End> m_end;
};

/// Ends everything put into it when it is destroyed. A member of each view and view model.
class DisposeBag {
public:
    DisposeBag() = default;
    DisposeBag(const DisposeBag&) = delete;
    DisposeBag& operator=(const DisposeBag&) = delete;
    ~DisposeBag();

    void insert(Disposable disposable);
    /// Ends everything that is in it now.
    void clear();

private:
    std::vector<Disposable> m_disposables;
};
