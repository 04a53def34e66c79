/** The rate that the speech service expects. */
const SPEECH_SAMPLES_PER_SECOND = 24_000

/**
 * Converts samples to the rate of the speech service, with a straight line between two samples. Each block is converted
 * by itself.
 */
export const resampleForSpeech = (
  samples: Float32Array<ArrayBuffer>,
  samplesPerSecond: number,
): Float32Array<ArrayBuffer> => {
  if (samplesPerSecond === SPEECH_SAMPLES_PER_SECOND) return samples
  const ratio = samplesPerSecond / SPEECH_SAMPLES_PER_SECOND
  return new Float32Array(Math.round(samples.length / ratio)).map((_, index) => {
    const position = index * ratio
    const before = Math.floor(position)
    const share = position - before
    const [left = 0, right = left] = [samples[before], samples[before + 1]]
    return left * (1 - share) + right * share
  })
}

/** Converts samples from -1 to 1 to signed 16-bit numbers, in the machine's byte order. */
export const toPcm16 = (samples: Float32Array<ArrayBuffer>): Uint8Array<ArrayBuffer> => {
  const numbers = Int16Array.from(samples, sample => {
    const within = Math.max(-1, Math.min(1, sample))
    return within * (within < 0 ? 32_768 : 32_767)
  })
  return new Uint8Array(numbers.buffer)
}
