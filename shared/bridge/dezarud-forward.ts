import type { DezarudForward, ForwardToDezarudResult } from '#shared/types/dezarud-forward.ts'
import { operation } from './table.ts'

/** The part of the `mail` namespace that brings mail into the team chat. */
export const dezarudForwardTable = {
  forwardToDezarud: operation<[forward: DezarudForward], ForwardToDezarudResult>(),
  /**
   * Opens a channel in the system's browser. Works only for channels into which something was forwarded
   * since the start.
   */
  openDezarudChannel: operation<[channel: Readonly<{ workspaceSlug: string; channelId: string }>], true>(),
} as const
