#pragma once

#include "Platform/Base/Queues/Clock.h"
#include "Platform/Base/Queues/Disposable.h"
#include "Platform/Base/Queues/MainQueue.h"

#include <algorithm>
#include <atomic>
#include <concepts>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

/// A stream of values that others can follow.
template <class T> class Observable {
public:
    using Element = T;
    using Handler = std::function<void(const T&)>;
    using Subscribe = std::function<Disposable(Handler)>;

    explicit Observable(Subscribe subscribe)
        : m_subscribe(std::move(subscribe))
    {
    }

    /// Calls the handler on the thread that sends the value.
    Disposable subscribe(Handler handler) const { return m_subscribe(std::move(handler)); }

    /// Calls the handler on the main thread, in the order of sending; directly when the value is
    /// sent there and none from another thread is still on its way.
    Disposable bind(Handler handler) const
    {
        struct Delivery {
            std::atomic<bool> isEnded = false;
            std::atomic<int> onTheirWay = 0;
        };
        auto delivery = std::make_shared<Delivery>();
        const auto subscription
            = subscribe([delivery, handler = std::move(handler)](const T& value) {
                  if (MainQueue::isCurrent() && delivery->onTheirWay == 0) {
                      handler(value);
                      return;
                  }
                  ++delivery->onTheirWay;
                  MainQueue::post([delivery, handler, value] {
                      --delivery->onTheirWay;
                      if (!delivery->isEnded)
                          handler(value);
                  });
              });
        return Disposable([delivery, subscription] {
            delivery->isEnded = true;
            subscription.dispose();
        });
    }

    template <class Convert> auto map(Convert convert) const
    {
        using Result = std::decay_t<std::invoke_result_t<Convert, const T&>>;
        return Observable<Result>(
            [source = m_subscribe, convert](typename Observable<Result>::Handler handler) {
                return source([convert, handler](const T& value) { handler(convert(value)); });
            });
    }

    /// Without the first values, such as the present one of a state.
    Observable skip(int count) const
    {
        return Observable([source = m_subscribe, count](Handler handler) {
            auto left = std::make_shared<std::atomic<int>>(count);
            return source([left, handler](const T& value) {
                if (*left > 0)
                    --*left;
                else
                    handler(value);
            });
        });
    }

    /// Without values that equal the one before.
    Observable distinct() const
    {
        return Observable([source = m_subscribe](Handler handler) {
            struct Last {
                std::mutex mutex;
                std::optional<T> value;
            };
            auto last = std::make_shared<Last>();
            return source([last, handler](const T& value) {
                {
                    std::scoped_lock lock(last->mutex);
                    if (last->value && *last->value == value)
                        return;
                    last->value = value;
                }
                handler(value);
            });
        });
    }

    /// The last value, once no other has followed for this time; on the main thread.
    Observable debounce(std::chrono::milliseconds time, Clock& clock = Clock::system()) const
    {
        return Observable([source = m_subscribe, time, &clock](Handler handler) {
            struct Pending {
                std::mutex mutex;
                Disposable timer;
                bool isEnded = false;
            };
            auto pending = std::make_shared<Pending>();
            const auto subscription = source([pending, time, &clock, handler](const T& value) {
                std::scoped_lock lock(pending->mutex);
                pending->timer.dispose();
                if (!pending->isEnded)
                    pending->timer = clock.callAfter(time, [handler, value] { handler(value); });
            });
            return Disposable([pending, subscription] {
                subscription.dispose();
                std::scoped_lock lock(pending->mutex);
                pending->isEnded = true;
                pending->timer.dispose();
            });
        });
    }

private:
    Subscribe m_subscribe;
};

/// Sends each value to those who follow it at that moment. Copies are the same subject.
template <class T> class Subject {
public:
    using Handler = typename Observable<T>::Handler;

    /// No lock is held during the calls; a handler may end its own or another subscription.
    void send(const T& value) const
    {
        std::vector<std::shared_ptr<Subscriber>> subscribers;
        {
            std::scoped_lock lock(m_state->mutex);
            subscribers = m_state->subscribers;
        }
        for (const auto& subscriber : subscribers) {
            if (!subscriber->isEnded)
                subscriber->handler(value);
        }
    }

    Disposable subscribe(Handler handler) const
    {
        auto subscriber = std::make_shared<Subscriber>();
        subscriber->handler = std::move(handler);
        {
            std::scoped_lock lock(m_state->mutex);
            m_state->subscribers.push_back(subscriber);
        }
        return Disposable([state = std::weak_ptr(m_state), subscriber] {
            subscriber->isEnded = true;
            if (const auto living = state.lock()) {
                std::scoped_lock lock(living->mutex);
                std::erase(living->subscribers, subscriber);
            }
        });
    }

    Observable<T> asObservable() const
    {
        return Observable<T>(
            [subject = *this](Handler handler) { return subject.subscribe(std::move(handler)); });
    }

private:
    struct Subscriber {
        Handler handler;
        std::atomic<bool> isEnded = false;
    };
    struct State {
        std::mutex mutex;
        std::vector<std::shared_ptr<Subscriber>> subscribers;
    };
    std::shared_ptr<State> m_state = std::make_shared<State>();
};

/// A current value that every new follower gets at once, and then each one written later.
template <class T> class Relay {
public:
    using Handler = typename Observable<T>::Handler;

    explicit Relay(T value = {})
        : m_state(std::make_shared<State>(std::move(value)))
    {
    }

    T value() const
    {
        std::scoped_lock lock(m_state->mutex);
        return m_state->value;
    }

    /// Delivers also an equal value.
    void setValue(T value) const
    {
        {
            std::scoped_lock lock(m_state->mutex);
            m_state->value = value;
        }
        m_state->subject.send(value);
    }

    Disposable subscribe(Handler handler) const
    {
        const auto subscription = m_state->subject.subscribe(handler);
        handler(value());
        return subscription;
    }

    Observable<T> asObservable() const
    {
        return Observable<T>(
            [relay = *this](Handler handler) { return relay.subscribe(std::move(handler)); });
    }

private:
    struct State {
        explicit State(T value)
            : value(std::move(value))
        {
        }
        std::mutex mutex;
        T value;
        Subject<T> subject;
    };
    std::shared_ptr<State> m_state;
};

/// Follows an RxState, also after its owner has gone.
template <class T> class RxStateProjection {
public:
    explicit RxStateProjection(Relay<T> relay)
        : m_relay(std::move(relay))
    {
    }

    T value() const { return m_relay.value(); }
    Disposable subscribe(typename Observable<T>::Handler handler) const
    {
        return m_relay.subscribe(std::move(handler));
    }
    /// On the main thread, at once when already there.
    Disposable bind(typename Observable<T>::Handler handler) const
    {
        return asObservable().bind(std::move(handler));
    }
    Observable<T> asObservable() const { return m_relay.asObservable(); }

    void setValue(T value) const { m_relay.setValue(std::move(value)); }

private:
    Relay<T> m_relay;
};

/// One value of a view or view model that others can follow. Reading and writing belong to one
/// thread, for interface state the main thread.
template <class T> class RxState {
public:
    explicit RxState(T value = {})
        : m_relay(std::move(value))
    {
    }
    RxState(const RxState&) = delete;
    RxState& operator=(const RxState&) = delete;

    T value() const { return m_relay.value(); }
    void setValue(T value) { m_relay.setValue(std::move(value)); }
    RxStateProjection<T> projection() const { return RxStateProjection<T>(m_relay); }

    Disposable subscribe(typename Observable<T>::Handler handler) const
    {
        return m_relay.subscribe(std::move(handler));
    }
    Disposable bind(typename Observable<T>::Handler handler) const
    {
        return m_relay.asObservable().bind(std::move(handler));
    }

    /// Changes a part of the value; one delivery.
    template <class Work> void change(Work&& work)
    {
        auto value = m_relay.value();
        work(value);
        m_relay.setValue(std::move(value));
    }

    // For lists and texts; `append` takes one element or several.
    template <class Item> void append(const Item& item)
    {
        change([&](T& value) { value.append(item); });
    }
    template <class Predicate> void removeIf(Predicate predicate)
    {
        change([&](T& value) { value.removeIf(predicate); });
    }
    void removeAll()
    {
        change([](T& value) { value.clear(); });
    }

    // For maps.
    template <class Key> auto entry(const Key& key) const
    {
        const auto entries = m_relay.value();
        const auto found = entries.constFind(key);
        using Entry = typename T::mapped_type;
        return found == entries.constEnd() ? std::optional<Entry>() : std::optional<Entry>(*found);
    }
    /// Nothing removes the entry.
    template <class Key, class Map = T>
    void setEntry(const Key& key, const std::optional<typename Map::mapped_type>& entry)
    {
        change([&](T& value) {
            if (entry)
                value.insert(key, *entry);
            else
                value.remove(key);
        });
    }

private:
    Relay<T> m_relay;
};

/// Writes every element of the stream into the state.
template <class T, class Target>
requires std::convertible_to<T, Target> Disposable bindTo(
    const Observable<T>& stream, const RxStateProjection<Target>& state)
{
    return stream.subscribe([state](const T& value) { state.setValue(Target(value)); });
}
