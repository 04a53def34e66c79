// Collects samples into blocks. It runs on the browser's audio thread, which brings 128 samples at a time, too few for
// a message each.

declare abstract class AudioWorkletProcessor {
  readonly port: MessagePort
}
declare const registerProcessor: (name: string, processor: new () => AudioWorkletProcessor) => void

const BLOCK_LENGTH = 4096

class SampleBlocks extends AudioWorkletProcessor {
  #block = new Float32Array(BLOCK_LENGTH)
  #length = 0

  process([input]: readonly (readonly Float32Array[])[]): boolean {
    const samples = input?.[0]
    if (!samples) return true
    this.#block.set(samples, this.#length)
    this.#length += samples.length
    if (this.#length === BLOCK_LENGTH) {
      this.port.postMessage(this.#block, [this.#block.buffer])
      this.#block = new Float32Array(BLOCK_LENGTH)
      this.#length = 0
    }
    return true
  }
}

registerProcessor('sample-blocks', SampleBlocks)
