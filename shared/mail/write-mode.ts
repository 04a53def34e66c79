/** The assistant's word for what is being written. */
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

/** Converts a composer's mode. One that is converted already stays, and any other word gives null. */
export const composerModeToWire = (mode: string): WireWriteMode | null => WIRE_MODES.get(mode) ?? null
