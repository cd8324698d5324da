#include "Platform/Base/Queues/Disposable.h"

#include <mutex>
#include <utility>

struct Disposable::End {
    std::mutex mutex;
    std::function<void()> work;
};

Disposable::Disposable(std::function<void()> end)
    : m_end(std::make_shared<End>())
{
    m_end->work = std::move(end);
}

void Disposable::dispose() const
{
    if (!m_end)
        return;
    std::function<void()> work;
    {
        std::scoped_lock lock(m_end->mutex);
        work = std::exchange(m_end->work, nullptr);
    }
    if (work)
        work();
}

void Disposable::disposedBy(DisposeBag& bag) const { bag.insert(*this); }

DisposeBag::~DisposeBag() { clear(); }

void DisposeBag::insert(Disposable disposable) { m_disposables.push_back(std::move(disposable)); }

void DisposeBag::clear()
{
    for (const auto& disposable : std::exchange(m_disposables, {}))
        disposable.dispose();
}
