// Names that Outlook's servers accept in place of a folder's id, such as "inbox". A stored one would give the folder a
// second identity.

/** Those that earlier versions stored as ids. */
export const OUTLOOK_WELL_KNOWN_LITERALS: ReadonlySet<string> = new Set([
  'inbox',
  'drafts',
  'sentitems',
  'deleteditems',
  'junkemail',
  'archive',
])
