#include <openssl/err.h>
#include <openssl/ssl.h>

/// OpenSSL wants its list of a thread's errors to be empty before each of these calls, and WebRTC's library
/// never empties it. So an old error, for example from a link that was closed while it was still being set
/// up, ended another link of the same thread. The linker puts these functions in the place of OpenSSL's own.
extern "C" {

// NOLINTBEGIN(bugprone-reserved-identifier)
int __real_SSL_accept(SSL* session);
int __real_SSL_connect(SSL* session);
int __real_SSL_read(SSL* session, void* buffer, int size);
int __real_SSL_write(SSL* session, const void* content, int size);

int __wrap_SSL_accept(SSL* session) {
    ERR_clear_error();
    return __real_SSL_accept(session);
}
int __wrap_SSL_connect(SSL* session) {
    ERR_clear_error();
    return __real_SSL_connect(session);
}
int __wrap_SSL_read(SSL* session, void* buffer, int size) {
    ERR_clear_error();
    return __real_SSL_read(session, buffer, size);
}
int __wrap_SSL_write(SSL* session, const void* content, int size) {
    ERR_clear_error();
    return __real_SSL_write(session, content, size);
}
// NOLINTEND(bugprone-reserved-identifier)
}
