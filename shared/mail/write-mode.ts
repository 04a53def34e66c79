/** What is being written, in the assistant's words. */
export type WireWriteMode = 'compose' | 'reply' | 'reply_all' | 'forward'

const WIRE_MODES = new Map<string, WireWriteMode>([
  ['new', 'compose'],
  ['draft', 'compose'],
  ['compose', 'compose'],
  ['reply', 'reply'],
  ['replyAll', 'reply_all'],
  ['reply_all', 'reply_all'],
  ['forward', 'forward'],
])

/** Takes a composer's mode, or one that is converted already. Null for any other word. */
export const composerModeToWire = (mode: string): WireWriteMode | null => WIRE_MODES.get(mode) ?? null
