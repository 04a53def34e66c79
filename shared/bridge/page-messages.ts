// What the main process and the bridge script of a page tell each other by themselves. The UI takes no part.

import type { PageHost } from './page-host.ts'
import type { ReadyValues } from './tables.ts'

/** Pushed to a page, with this payload. */
export type PageRequests = Readonly<{
  /** Numbered in rising order. */
  perfPing: number
  /** Not certain: mail that would be lost makes the user decide, who may stay. */
  appQuitDraftFlushRequest: Readonly<{ requestId: string; isCertain: boolean }>
  /** All of them, when one has changed. */
  readyValues: ReadyValues
}>

export const QUIT_LOSSES = ['draft', 'send'] as const
/**
 * The mail that a quit would lose: a message that could not be stored, or one that the user has sent and that is still
 * checked or waits for its draft.
 */
export type QuitLoss = (typeof QUIT_LOSSES)[number]

/** Sent by a page, one way. */
export type PageMessages = Readonly<{
  /** With the number of the ping. */
  perfPong: [sequence: number]
  /** Everything that was being typed is stored, or has failed to be. */
  appQuitDraftFlushDone: [requestId: string, loss: QuitLoss | null]
  /** Somebody listens from now on to an event that repeats its latest payload. */
  latestEventWanted: [channel: string]
  /** At the start of each page and at every change. */
  perfPageVisibility: [isVisible: boolean]
}>

export const sendMessage = <Name extends keyof PageMessages>(
  host: Pick<PageHost, 'send'>,
  name: Name,
  ...args: PageMessages[Name]
): void => host.send(name, args)
