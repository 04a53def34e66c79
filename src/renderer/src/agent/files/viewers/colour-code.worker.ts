// A thread of its own: the colours of a long file take a second.

import { colourCode } from './colour-code.ts'

export type CodeToColour = Readonly<{ blocks: readonly string[]; filename: string }>

addEventListener('message', ({ data }: MessageEvent<CodeToColour>) => {
  postMessage(colourCode(data.blocks, data.filename))
})
