// A member of a call on LiveKit's official client: sings a tone, shows a picture, and writes each thing that it notices
// as a line of JSON. Lines on its standard input tell it what to do.
import { createInterface } from 'node:readline';
import ffi from '@livekit/rtc-ffi-bindings';
import * as livekit from '@livekit/rtc-node';

const [url, token, key, hertz, width, height] = process.argv.slice(2);
const rate = 48000;
const tell = (type, facts = {}) => process.stdout.write(JSON.stringify({ t: type, ...facts }) + '\n');
const sources = ['unknown', 'camera', 'mic', 'screen', 'screen-sound'];

// --- what it notices -------------------------------------------------------------------------------------------

/** The pitch of a sound by its upward crossings, in steps of 20 Hz; 0 for silence. */
function pitch(samples) {
  let crossings = 0, loudest = 0;
  for (let i = 1; i < samples.length; ++i) {
    if (samples[i - 1] < 0 && samples[i] >= 0) ++crossings;
    loudest = Math.max(loudest, Math.abs(samples[i]));
  }
  return loudest < 500 ? 0 : Math.round(crossings * rate / samples.length / 20) * 20;
}

async function listen(track, from) {
  let silent = true, heard = -1, candidate = -1, samples = [];
  for await (const frame of new livekit.AudioStream(track, rate, 1)) {
    samples.push(...frame.data);
    if (samples.length < rate / 5) continue;
    const hertz = pitch(samples);
    samples = [];
    if (hertz && silent) tell('sound', from);
    silent &&= !hertz;
    // Twice the same: a change of pitch passes through others.
    if (hertz === candidate && hertz !== heard) tell('hears', { ...from, hertz: (heard = hertz) });
    candidate = hertz;
  }
}

async function watch(track, from) {
  let seen = '', pictures = 0;
  for await (const { frame } of new livekit.VideoStream(track)) {
    const size = `${frame.width}x${frame.height}`;
    if (size !== seen) tell('sees', { ...from, size: (seen = size) });
    if (++pictures % 30 === 0) tell('watches', { ...from, pictures });
  }
}

const room = new livekit.Room();
const of = (publication, participant) => ({ who: participant.identity, what: sources[publication.source ?? 0] });
room
  .on(livekit.RoomEvent.ParticipantConnected, (who) => tell('came', { who: who.identity, name: who.name }))
  .on(livekit.RoomEvent.ParticipantDisconnected, (who) => tell('left', { who: who.identity }))
  .on(livekit.RoomEvent.TrackMuted, (track, who) => tell('muted', of(track, who)))
  .on(livekit.RoomEvent.TrackUnmuted, (track, who) => tell('unmuted', of(track, who)))
  .on(livekit.RoomEvent.TrackUnsubscribed, (track, publication, who) => tell('gone', of(publication, who)))
  .on(livekit.RoomEvent.DataReceived, (data, who, kind, topic) =>
    tell('data', { who: who?.identity, topic, text: Buffer.from(data).toString() }))
  .on(livekit.RoomEvent.Reconnecting, () => tell('reconnecting'))
  .on(livekit.RoomEvent.Reconnected, () => tell('reconnected'))
  .on(livekit.RoomEvent.Disconnected, (reason) => tell('ended', { reason }))
  .on(livekit.RoomEvent.TrackSubscribed, (track, publication, who) =>
    track.kind === livekit.TrackKind.KIND_AUDIO ? listen(track, of(publication, who)) : watch(track, of(publication, who)));

// --- what it does ----------------------------------------------------------------------------------------------

const text = new TextEncoder();
await room.connect(url, token, {
  autoSubscribe: true,
  dynacast: true,
  e2ee: {
    encryptionType: livekit.EncryptionType.GCM,
    keyProviderOptions: {
      sharedKey: text.encode(key),
      ratchetSalt: text.encode('LKFrameEncryptionKey'),
      ratchetWindowSize: 0,
      failureTolerance: -1,
      keyRingSize: 16,
      keyDerivationFunction: livekit.KeyDerivationFunction?.PBKDF2 ?? 0,
    },
  },
}).catch((error) => {
  tell('refused', { error: String(error) });
  process.exit(0);
});
tell('joined', { who: room.localParticipant.identity, others: [...room.remoteParticipants.keys()] });

const voice = new livekit.AudioSource(rate, 1);
const mic = livekit.LocalAudioTrack.createAudioTrack('mic', voice);
await room.localParticipant.publishTrack(mic, new livekit.TrackPublishOptions({ source: livekit.TrackSource.SOURCE_MICROPHONE }));
(async () => {
  for (let at = 0; ; at += 480) {
    const samples = Int16Array.from({ length: 480 }, (_, i) => 8000 * Math.sin((2 * Math.PI * hertz * (at + i)) / rate));
    await voice.captureFrame(new livekit.AudioFrame(samples, rate, 1, 480));
  }
})();

if (width) {
  const [w, h] = [Number(width), Number(height)];
  const lens = new livekit.VideoSource(w, h);
  const camera = livekit.LocalVideoTrack.createVideoTrack('camera', lens);
  await room.localParticipant.publishTrack(camera, new livekit.TrackPublishOptions({
    source: livekit.TrackSource.SOURCE_CAMERA,
    simulcast: true,
    videoCodec: livekit.VideoCodec.VP8,
  }));
  let step = 0;
  setInterval(() => {
    const picture = new Uint8Array((w * h * 3) / 2).fill(128);
    picture.fill(60 + (++step % 100), 0, w * h);
    lens.captureFrame(new livekit.VideoFrame(picture, w, h, livekit.VideoBufferType.I420));
  }, 66);
}
tell('ready');

/** The client can do it, but doesn't offer it to Node. */
function mute(muted) {
  const value = new ffi.LocalTrackMuteRequest({ trackHandle: mic.ffi_handle.handle, mute: muted });
  ffi.livekitFfiRequest(new ffi.FfiRequest({ message: { case: 'localTrackMute', value } }).toBinary());
}

for await (const line of createInterface({ input: process.stdin })) {
  const [word, ...rest] = line.split(' ');
  if (word === 'mute') mute(true);
  else if (word === 'unmute') mute(false);
  else if (word === 'say') await room.localParticipant.publishData(text.encode(rest.join(' ')), { reliable: true, topic: 'caption' });
  else break;
}
await room.disconnect();
process.exit(0);
