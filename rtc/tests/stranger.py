"""Somebody in a call on a foreign WebRTC library. Signals go in and out as lines of JSON, and so does what is heard,
seen and read."""
import asyncio
import fractions
import json
import math
import sys

import aioice.ice
import numpy
from aiortc import RTCPeerConnection, RTCSessionDescription, VideoStreamTrack
from aiortc.mediastreams import AudioStreamTrack
from aiortc.sdp import candidate_from_sdp
from av import AudioFrame, VideoFrame

# On a busy machine, answers come late: that is no reason to give up.
aioice.ice.CONSENT_FAILURES = 1000

told = set()


def tell(**message):
    """Says a thing once."""
    line = json.dumps(message)
    if line not in told:
        told.add(line)
        print(line, flush=True)


class Tone(AudioStreamTrack):
    position = 0

    async def recv(self):
        now = asyncio.get_event_loop().time()
        self.start = getattr(self, "start", now)
        await asyncio.sleep(max(0, self.start + self.position / 48000 - now))
        wave = 8000 * numpy.sin(2 * math.pi * 660 * (self.position + numpy.arange(960)) / 48000)
        frame = AudioFrame.from_ndarray(wave.astype(numpy.int16).reshape(1, -1), format="s16", layout="mono")
        frame.pts, frame.sample_rate, frame.time_base = self.position, 48000, fractions.Fraction(1, 48000)
        self.position += 960
        return frame


class Grey(VideoStreamTrack):
    async def recv(self):
        frame = VideoFrame.from_ndarray(numpy.full((360, 320), 128, numpy.uint8), format="yuv420p")
        frame.pts, frame.time_base = await self.next_timestamp()
        return frame


async def follow(track):
    while True:
        frame = await track.recv()
        if track.kind == "video":
            tell(sees=[frame.width, frame.height])
            continue
        sound = frame.to_ndarray().reshape(-1)[::2]
        turn = numpy.exp(2j * math.pi * 440 * numpy.arange(len(sound)) / 48000)
        if abs((sound * turn).sum()) / len(sound) * 2 > 1000:
            tell(hears=440)


async def take(link, signal):
    if "desc" in signal:
        await link.setRemoteDescription(RTCSessionDescription(signal["desc"]["sdp"], signal["desc"]["type"]))
        link.addTrack(Tone())
        link.addTrack(Grey())
        await link.setLocalDescription(await link.createAnswer())
        tell(desc={"type": "answer", "sdp": link.localDescription.sdp})
    elif " udp " in signal["candidate"]["candidate"]:
        candidate = candidate_from_sdp(signal["candidate"]["candidate"].removeprefix("candidate:"))
        candidate.sdpMid = signal["candidate"]["sdpMid"]
        await link.addIceCandidate(candidate)


async def main():
    link = RTCPeerConnection()
    control = link.createDataChannel("ctrl", negotiated=True, id=0)
    link.createDataChannel("bulk", negotiated=True, id=1)

    @control.on("message")
    def read(text):
        message = json.loads(text)
        if message["t"] == "chat":
            tell(reads=message["text"])
            control.send(json.dumps({"t": "chat", "id": "1", "text": "and hello", "ts": 1}))

    link.on("track", lambda track: asyncio.ensure_future(follow(track)))
    lines = asyncio.StreamReader(limit=1 << 20)
    await asyncio.get_event_loop().connect_read_pipe(lambda: asyncio.StreamReaderProtocol(lines), sys.stdin)
    while line := await lines.readline():
        await take(link, json.loads(line))


asyncio.run(main())
