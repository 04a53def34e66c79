// Colours source files in a separate thread, because a long file takes a second.

import { colourCode } from './colour-code.ts'

export type CodeToColour = Readonly<{ blocks: readonly string[]; filename: string }>

addEventListener('message', ({ data }: MessageEvent<CodeToColour>) => {
  postMessage(colourCode(data.blocks, data.filename))
})
