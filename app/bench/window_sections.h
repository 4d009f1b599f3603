#pragma once
#include <string>

/// The sections of this benchmark, each in a file of its own. Most measure in a separate process: `run_…`
/// starts it, and `measure_…` is what it does.
namespace velmo::bench {

/// What can only be seen from inside: the pictures that the window draws while it is used, on one of Qt's
/// platforms.
void run_inside(const std::string& server, const std::string& platform);
int measure_inside(int count, char** arguments);

/// Locking and unlocking the full account.
void run_locking(const std::string& server);
int measure_locking(int count, char** arguments);
/// How much longer a start takes with the photos of 200 contacts.
void measure_contact_photos(const std::string& server);

/// A shared note of maximum length that two people have open, each in their own window, process and account.
void run_with_notes(const std::string& server);
int measure_notes(int count, char** arguments);

/// A chat with a thousand photos, into which fifty large ones are dropped, compared to a chat with as many
/// texts.
void run_with_photos(const std::string& server);
int measure_photos(int count, char** arguments);

/// What the program costs while nobody uses it.
void measure_rest(const std::string& server);

/// Many stickers and GIFs.
void run_with_stickers(const std::string& server);
int measure_stickers(int count, char** arguments);

/// How many pictures of a call the window shows and what that costs, with OpenGL and with Qt's software
/// renderer.
void run_with_videos();
int measure_videos(int count, char** arguments);

/// Playing and recording voice notes with a private sound server, in a process that hasn't played anything
/// before.
void run_with_voice(const std::string& server);
int measure_voice(int count, char** arguments);

} // namespace velmo::bench
