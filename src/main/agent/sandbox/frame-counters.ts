// Counts what all sessions of this process have received, for the heartbeat line.

const BYTES_PER_KB = 1024

let frames = 0
let length = 0
let dropped = 0

export const countFrame = (frameLength: number): void => {
  frames += 1
  length += frameLength
}

/** Counts a frame that has arrived after its session was closed. */
export const countDroppedFrame = (): void => {
  dropped += 1
}

/** Returns the counts since the last call. */
export const readQevHeartbeatStats = () => {
  const stats = { qev_frames: frames, qev_kb: Math.round(length / BYTES_PER_KB), qev_dropped: dropped }
  frames = 0
  length = 0
  dropped = 0
  return stats
}
