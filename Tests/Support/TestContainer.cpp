#include "Tests/Support/TestContainer.h"

TestContainer::TestContainer()
    : m_previous(qgetenv("TEVOLTA_CONTAINER"))
{
    qputenv("TEVOLTA_CONTAINER", m_folder.path().toLocal8Bit());
}

TestContainer::~TestContainer()
{
    if (m_previous.isEmpty())
        qunsetenv("TEVOLTA_CONTAINER");
    else
        qputenv("TEVOLTA_CONTAINER", m_previous);
}
