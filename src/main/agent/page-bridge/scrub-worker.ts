// Loading what cleans HTML takes half a second, and a hostile mail several: too long for the main loop.

import { type MessagePort, parentPort } from 'node:worker_threads'
import { scrubBridgeHtml } from './scrub-html.ts'

export type ScrubRequest = Readonly<{ html: string; maxLength: number; answerTo: MessagePort }>

parentPort?.on('message', ({ html, maxLength, answerTo }: ScrubRequest) =>
  answerTo.postMessage(scrubBridgeHtml(html, maxLength)),
)
