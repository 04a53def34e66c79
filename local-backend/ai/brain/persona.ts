// What the assistant has learned about the sample user. It is stored, and the user's corrections and edits
// change it.

import type { Mailbox } from '../../mail/mailbox.ts'
import { mailboxes } from '../../mail/mailboxes.ts'
import {
  type PersonaItem,
  type PersonaSection,
  SAMPLE_PERSONA,
  SAMPLE_UPDATES,
} from '../../sample/persona.ts'
import { keptValue } from '../../store/kept.ts'
import type { UserStore } from '../../store/user-store.ts'
import { SCRIPTED_MARK, scriptedText } from '../scripted-text.ts'

type Persona = Readonly<{
  sections: readonly PersonaSection[]
  /** When the persona was last changed. Null before the first change. */
  updatedAt: string | null
  /** What the assistant has learned since the start, the newest first. */
  activity: readonly object[]
}>

export const WRITING_RULES = { id: 'how-you-write', title: 'How you write' } as const

/** The section of mail categories. The value of each item is the category's name. */
export const CATEGORIES = { id: 'todo-classification', title: 'Categories' } as const

export const persona = keptValue<Persona>('persona', {
  sections: SAMPLE_PERSONA,
  updatedAt: null,
  activity: [],
})

const HOUR_MS = 3_600_000

/**
 * Sample updates from before the start. This is a subject of the store so that their times stay the same
 * while the backend runs.
 */
const earlierUpdates = () => {
  const startMs = Date.now()
  return SAMPLE_UPDATES.map(({ hoursAgo, account, summary, changed, evidence }) => ({
    at: new Date(startMs - hoursAgo * HOUR_MS).toISOString(),
    account,
    summary_md: summary && scriptedText(summary),
    changed_dimensions: changed,
    added_evidence_count: evidence,
    agent_version: null,
  }))
}

export const itemsOf = (section: PersonaSection | undefined): readonly PersonaItem[] => {
  if (!section) return []
  return section.kind === 'rows' ? section.rows : section.cards
}

/** Returns the field of an item that an instruction of the user rewrites. */
export const textKeyOf = ({ id, kind }: PersonaSection): 'body' | 'detail' | 'value' => {
  if (kind === 'cards') return 'body'
  return id === CATEGORIES.id ? 'detail' : 'value'
}

/** Changes the items of one section. A missing section is added at the end, as a list of rows. */
export const editItems = (
  store: UserStore,
  { id, title }: Readonly<{ id: string; title: string }>,
  edit: (items: readonly PersonaItem[]) => readonly PersonaItem[],
): void => {
  const state = store.of(persona)
  const { sections, ...rest } = state.get()
  const known = sections.find(section => section.id === id)
  const section: PersonaSection =
    known?.kind === 'cards'
      ? { ...known, cards: edit(known.cards) }
      : { id, title: known?.title ?? title, kind: 'rows', rows: edit(itemsOf(known)) }
  state.set({
    ...rest,
    sections: known ? sections.map(one => (one === known ? section : one)) : [...sections, section],
    updatedAt: new Date().toISOString(),
  })
}

export const describePersona = (store: UserStore, isGenerating = false) => {
  const { all } = store.of(mailboxes)
  const { sections: stored, updatedAt, activity } = store.of(persona).get()
  const sections = stored.map(section => fillInMailboxes(section, all))
  const earlier = store.of(earlierUpdates)
  const updated = updatedAt ?? earlier[0]?.at ?? null
  return {
    status: isGenerating ? 'generating' : 'ready',
    body_md: scriptedText(sections.map(toMarkdown).join('\n\n')),
    updated_at: updated,
    error: null,
    profile: {
      meta: {
        ownerName: store.user.name,
        emailsAnalyzed: all.reduce((sum, { messages }) => sum + messages.length, 0),
        factsLearned: sections.reduce((sum, section) => sum + itemsOf(section).length, 0),
        updatedAt: updated,
      },
      sections: sections.map(section => ({
        ...section,
        rightMeta: [section.rightMeta, SCRIPTED_MARK].filter(Boolean).join(' · '),
      })),
    },
    recent_activity: {
      entries: [...activity, ...earlier],
      last_refresh_at: updated,
      errors: 0,
    },
  }
}

const fillInMailboxes = (section: PersonaSection, all: readonly Mailbox[]): PersonaSection =>
  section.id === 'mailboxes' && section.kind === 'rows'
    ? {
        ...section,
        rightMeta: `${all.length} connected`,
        rows: section.rows.filter(({ id }) => all.some(({ provider }) => provider === id)),
      }
    : section

const toMarkdown = (section: PersonaSection): string => {
  const lines = itemsOf(section).map(({ label, title, value, body }) => {
    const name = label ?? title
    return `- ${name ? `**${name}** ` : ''}${value ?? body ?? ''}`
  })
  return [`## ${section.title}`, ...lines].join('\n')
}
