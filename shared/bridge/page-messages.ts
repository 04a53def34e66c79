// Messages between the main process and the bridge script of a page. The UI takes no part in them.

import type { PageHost } from './page-host.ts'
import type { ReadyValues } from './tables.ts'

/** Messages that are pushed to a page, with their payloads. */
export type PageRequests = Readonly<{
  /** The number of the ping, which rises. */
  perfPing: number
  /**
   * Asks for what is being typed to be stored. Unless `isCertain`, the user may still decide to stay, since
   * mail would be lost.
   */
  appQuitDraftFlushRequest: Readonly<{ requestId: string; isCertain: boolean }>
  /** All ready values, when one has changed. */
  readyValues: ReadyValues
}>

export const QUIT_LOSSES = ['draft', 'send'] as const
/**
 * The mail that a quit would lose: a message that could not be stored, or one that the user has sent and that is still
 * checked or waits for its draft.
 */
export type QuitLoss = (typeof QUIT_LOSSES)[number]

/** Messages that a page sends one way, with their arguments. */
export type PageMessages = Readonly<{
  /** Answers a ping with its number. */
  perfPong: [sequence: number]
  /** Everything that was being typed is stored, or has failed to be. */
  appQuitDraftFlushDone: [requestId: string, loss: QuitLoss | null]
  /** Somebody listens from now on to an event that repeats its latest payload. */
  latestEventWanted: [channel: string]
  /** Sent at the start of each page and at every change. */
  perfPageVisibility: [isVisible: boolean]
}>

export const sendMessage = <Name extends keyof PageMessages>(
  host: Pick<PageHost, 'send'>,
  name: Name,
  ...args: PageMessages[Name]
): void => host.send(name, args)
