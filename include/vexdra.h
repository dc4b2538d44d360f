/* The service library Vexdra, as a front end sees it: it starts the station on a database, sends
 * service messages to it and gets their answers.
 *
 *   DLLInitialize, DLLStartup, any number of messages from any threads, DLLTerminate, DLLFinalize
 *
 * Texts are UTF-16 and end with a zero; null stands for the empty text. No function lets an
 * exception out. The log says what failed. */
#ifndef VEXDRA_H
#define VEXDRA_H

#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>
#ifndef __cplusplus
#include <uchar.h>
#endif

#ifdef VEXDRA_BUILD
#define VEXDRA_API __attribute__((visibility("default")))
#else
#define VEXDRA_API
#endif

#ifdef __cplusplus
extern "C" {
#endif

/* Start and end. */

/* Opens the database: a file for this process alone, or "host:path" on a Firebird server.
 * DBPassword is the way to start: "WRITECD_DB" brings up only what writing a disc's database needs,
 * everything else the whole station. Returns 0, also when the station is up already, or else a
 * number above 0; the log and the system's log say why. */
VEXDRA_API int32_t DLLInitialize(const char16_t* DBName, const char16_t* DBUserName,
                                 const char16_t* DBPassword);
/* Starts the work that goes on between calls. */
VEXDRA_API void DLLStartup(void);
/* Stops that work and closes the database. DLLInitialize may follow. */
VEXDRA_API void DLLTerminate(void);
VEXDRA_API void DLLFinalize(void);

/* Messages in blocks. */

/* A block of memory that knows its exact size. Who receives a block frees it. The only flag is
 * LMEM_ZEROINIT. */
#define LMEM_FIXED 0x0000u
#define LMEM_ZEROINIT 0x0040u
VEXDRA_API void* LocalAlloc(uint32_t Flags, size_t Bytes);
VEXDRA_API size_t LocalSize(const void* Block);
VEXDRA_API void LocalFree(void* Block);

/* Has the station answer the binary message in the block aRequest, which stays the caller's. The
 * answer is a new block, which becomes the caller's; a failure is answered by a fault message. Null
 * when memory is short, and in a process that was forked off the station's, where no function
 * works. */
VEXDRA_API void* DLLProcessMessage(void* aRequest);

/* Messages in streams, for callers that copy. */

/* A stream with AStreamSize bytes at AMemory for the caller to fill. Both are null after a
 * failure. */
VEXDRA_API void DLLAllocMemoryStream(int64_t AStreamSize, void** AStream, void** AMemory);
VEXDRA_API void DLLCopyMemory(const void* Source, void* Dest, int64_t Size);
/* Answers the message in ARequestStream. The caller frees both streams, the answer's after a
 * failure, too. */
VEXDRA_API void DLLProcessMessageFromDotNet(void* ARequestStream, void** AResponseStream,
                                            void** AResponseMemory, int64_t* AResponseSize);
VEXDRA_API void DLLFreeMemoryStream(void* AStream);

/* Frees an object or memory that an answer handed over by its address. */
VEXDRA_API void DLLFreeObject(void* AObject);
VEXDRA_API void DLLFreeMemory(void* AMemory);

/* Log. */

VEXDRA_API void DLLSetLogFile(const char16_t* FileName);
VEXDRA_API void DLLSetMaxLogFiles(int32_t MaxLogFiles);
VEXDRA_API void DLLLogMessage(const char16_t* LogMessage);

/* Security. */

/* Whether calls need the session of a user who has logged in. False until it is set. */
VEXDRA_API void DLLSetAuthenticateClient(bool AAuthenticateClient);

/* Decrypts a text of the station's settings. Returns 0, or the characters that the buffer must have
 * at least, the end included, when OutputBufferLength are too few. A damaged text gives the empty
 * one. */
VEXDRA_API int32_t DLLDecryptString(const char16_t* EncodedString, char16_t* OutputBuffer,
                                    int32_t OutputBufferLength);

/* Monitors. */

/* Where a monitor lies, in pixels of the whole desktop. */
typedef struct {
  int32_t Left;
  int32_t Top;
  int32_t Right;
  int32_t Bottom;
} DLLMonitor;

/* Tells the station which monitors there are, in the order in which its settings number them. To be
 * called after the start and whenever monitors change; until then the station knows none. The sizes
 * of monitors aren't relied on in a remote session. */
VEXDRA_API void DLLSetMonitors(const DLLMonitor* Monitors, int32_t Count, bool IsRemoteSession);

/* For front ends that still call them; they do nothing. */

VEXDRA_API void DLLStartupWithInitDICOM(bool AInitDICOM);
VEXDRA_API void DLLStartupEx(int32_t, int32_t, int32_t, bool, int32_t);
VEXDRA_API void DLLStartupWithInitDICOMEx(int32_t, int32_t, int32_t, bool, int32_t, bool);
VEXDRA_API void DLLSetKOMFileSystem(bool KOMEnabled);
VEXDRA_API void DLLSetMemoryManager(void* MemMgr);

#ifdef __cplusplus
}
#endif

#endif
