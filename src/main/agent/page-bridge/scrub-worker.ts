// Loading what cleans HTML takes half a second, and a hostile mail several: too long for the main loop.

import { type MessagePort, parentPort } from 'node:worker_threads'
import { scrubBridgeHtml } from './scrub-html.ts'

export type ScrubRequest = Readonly<{ html: string; answerTo: MessagePort }>

parentPort?.on('message', ({ html, answerTo }: ScrubRequest) => answerTo.postMessage(scrubBridgeHtml(html)))
