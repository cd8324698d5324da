#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Values/Base64.h"
#include "Platform/Base/Values/Digest.h"
#include "Platform/Base/Values/Ed25519.h"

#include <QFile>
#include <QTemporaryDir>
#include <QTest>
#include <sys/stat.h>

class CryptographyTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void readsStrictBase64_data()
    {
        QTest::addColumn<QString>("text");
        QTest::addColumn<QString>("bytes");
        QTest::newRow("padded") << "YWI="
                                << "ab";
        QTest::newRow("empty") << ""
                               << "";
        QTest::newRow("padding missing") << "YWI"
                                         << "failure";
        QTest::newRow("line feed") << "YWI=\n"
                                   << "failure";
        QTest::newRow("characters of addresses") << "-_-_"
                                                 << "failure";
        QTest::newRow("bits beyond the end") << "YWJ="
                                             << "failure";
        QTest::newRow("foreign letter") << "YWé="
                                        << "failure";
    }
    void readsStrictBase64()
    {
        QFETCH(QString, text);
        QTEST(QString::fromUtf8(Base64::bytes(text).value_or("failure")), "bytes");
    }

    void digestsFilesInPieces()
    {
        const QTemporaryDir folder;
        const auto file = folder.filePath("file");
        const QByteArray contents(1'000'000, 'a');
        Files::replaceContents(file, contents);
        QCOMPARE(Digest::ofFile(file).toHex(),
            "cdc76e5c9914fb9281a1c7e284d73e67f1809a48a497200e046d39ccc7112cd0");
        QCOMPARE(Digest::of(contents), Digest::ofFile(file));

        const auto pipe = folder.filePath("pipe");
        QCOMPARE(mkfifo(QFile::encodeName(pipe).constData(), 0600), 0);
        QVERIFY_THROWS_EXCEPTION(FileError, Digest::ofFile(pipe));
        QVERIFY_THROWS_EXCEPTION(FileError, Digest::ofFile("/dev/zero"));
        QVERIFY_THROWS_EXCEPTION(FileError, Digest::ofFile(folder.path()));
    }

    /// The second test vector of RFC 8032.
    void signsLikeOthers()
    {
        const auto privateKey = QByteArray::fromHex(
            "4ccd089b28ff96da9db6c346ec114e0f5b8a319f35aba624da8cf6ed4fb8a6fb");
        const auto publicKey = QByteArray::fromHex(
            "3d4017c3e843895a92b70aa74d1b7ebc9c982ccf2ec4968cc0cd55f12af4660c");
        const auto signature = QByteArray::fromHex(
            "92a009a9f0d4cab8720e820b5f642540a2b27b5416503f8fb3762223ebdb69da"
            "085ac1e43e15996e458f3613d0f11d8c387b2eaeb4302aeeb00d291612bb0c00");
        QCOMPARE(Ed25519::sign("r", privateKey), signature);
        QVERIFY(Ed25519::verify("r", signature, publicKey));
        QVERIFY(!Ed25519::verify("s", signature, publicKey));
        QVERIFY(!Ed25519::verify("r", signature.chopped(1), publicKey));
        QVERIFY(!Ed25519::verify("r", signature, publicKey.chopped(1)));
        QVERIFY(!Ed25519::verify("r", signature, Ed25519::makeKeyPair().publicKey));

        const auto own = Ed25519::makeKeyPair();
        QVERIFY(Ed25519::verify("", Ed25519::sign("", own.privateKey), own.publicKey));
        QVERIFY_THROWS_EXCEPTION(AppError, Ed25519::sign("r", privateKey.chopped(1)));
    }
};

QTEST_APPLESS_MAIN(CryptographyTest)
#include "CryptographyTest.moc"
