// Chooses the icon of a skill. Servers can use any icon name, so this searches all names of the skill for known words.

export type SkillIconKind =
  | 'calendar'
  | 'day'
  | 'file'
  | 'mail'
  | 'news'
  | 'people'
  | 'question'
  | 'receipt'
  | 'report'
  | 'search'
  | 'skill'
  | 'travel'

const WORDS: readonly (readonly [SkillIconKind, readonly string[]])[] = [
  ['calendar', ['agenda', 'appointment', 'calendar', 'event', 'meeting', 'schedule']],
  ['day', ['day', 'morning', 'sun', 'today']],
  ['file', ['attachment', 'contract', 'document', 'file']],
  ['mail', ['email', 'inbox', 'mail', 'reply']],
  ['news', ['digest', 'news', 'newsletter', 'newspaper']],
  ['people', ['client', 'contact', 'customer', 'people', 'team', 'user']],
  ['question', ['answer', 'help', 'question']],
  ['receipt', ['bill', 'expense', 'invoice', 'receipt']],
  ['report', ['chart', 'report', 'summary']],
  ['search', ['find', 'look', 'search']],
  ['travel', ['flight', 'plane', 'travel', 'trip']],
]

const KINDS = new Map(WORDS.flatMap(([kind, words]) => words.map(word => [word, kind] as const)))

/** Starts with the slug, which every screen knows, so that all of them show the same icon. */
export const resolveIcon = (slug: string, serverIcon: string | null, label: string): SkillIconKind =>
  [slug, serverIcon ?? '', label]
    .flatMap(text => text.toLowerCase().split(/[^a-z]+/))
    .map(word => KINDS.get(word) ?? KINDS.get(word.replace(/s$/, '')))
    .find(kind => kind !== undefined) ?? 'skill'
