// Cleans HTML in a thread of its own. Loading the code takes half a second, and a hostile mail several seconds: too
// long for the main loop.

import { type MessagePort, parentPort } from 'node:worker_threads'
import { scrubBridgeHtml } from './scrub-html.ts'

export type ScrubRequest = Readonly<{ html: string; maxLength: number; answerTo: MessagePort }>

parentPort?.on('message', ({ html, maxLength, answerTo }: ScrubRequest) =>
  answerTo.postMessage(scrubBridgeHtml(html, maxLength)),
)
