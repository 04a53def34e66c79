// Reads the sound of the microphone, in blocks of samples.

import sampleBlocksUrl from './sample-blocks.ts?worker&url'

export type SampleBlock = Readonly<{ samples: Float32Array<ArrayBuffer>; samplesPerSecond: number }>

const ONE_CLEAR_VOICE = {
  channelCount: 1,
  echoCancellation: true,
  noiseSuppression: true,
  autoGainControl: true,
} satisfies MediaTrackConstraints

type Listener = Readonly<{
  onBlock: (block: SampleBlock) => void
  /** Called when the microphone was unplugged, or the system has taken it away. */
  onLost: () => void
}>

/**
 * Listens until `ended` is aborted, also when that happens before the user has allowed the microphone. Rejects without
 * a microphone.
 */
export const listenToMicrophone = async (
  { onBlock, onLost }: Listener,
  ended: AbortSignal,
): Promise<void> => {
  const stream = await navigator.mediaDevices.getUserMedia({ audio: ONE_CLEAR_VOICE })
  const release = () => {
    for (const track of stream.getTracks()) track.stop()
  }
  if (ended.aborted) return release()
  ended.addEventListener('abort', release)
  for (const track of stream.getTracks()) track.addEventListener('ended', onLost, { signal: ended })
  const context = new AudioContext()
  ended.addEventListener('abort', () => void context.close())
  await context.audioWorklet.addModule(sampleBlocksUrl)
  if (ended.aborted) return
  const blocks = new AudioWorkletNode(context, 'sample-blocks')
  blocks.port.onmessage = ({ data }) => {
    if (!ended.aborted) onBlock({ samples: data, samplesPerSecond: context.sampleRate })
  }
  // The browser processes only sound that leads to the loudspeakers. These blocks stay silent there.
  context.createMediaStreamSource(stream).connect(blocks).connect(context.destination)
  if (context.state === 'suspended') await context.resume()
}
