// Chooses what the brain page shows of a persona.

import type { PersonaEnvelope } from '#shared/types/email-brain.ts'
import type { BrainProfile, BrainProfileSection } from './persona/brain-profile.ts'

export const WRITING_RULES_SECTION_ID = 'how-you-write'

/** Why there is nothing to show, as the end of a message key. */
export const BANNERS: Readonly<Record<PersonaEnvelope['status'], string | null>> = {
  ready: null,
  generating: 'generating',
  missing: 'missing',
  failed: 'failed',
  forbidden: 'forbidden',
  not_logged_in: 'notLoggedIn',
  http_error: 'networkError',
  unknown: 'unknown',
}

/**
 * Returns the sections to show. The server creates the section of the writing rules with the first rule. Until then an
 * empty one stands in the same place, so that a rule can be added and nothing moves.
 */
export const displaySections = (
  profile: BrainProfile | null,
  isStructured: boolean,
): readonly BrainProfileSection[] => {
  const sections = profile?.sections ?? []
  const indexOf = (sectionId: string) => sections.findIndex(({ id }) => id === sectionId)
  if (!isStructured || indexOf(WRITING_RULES_SECTION_ID) !== -1) return sections
  const previous = indexOf('mailboxes') === -1 ? indexOf('identity') : indexOf('mailboxes')
  return sections.toSpliced(previous + 1, 0, {
    id: WRITING_RULES_SECTION_ID,
    title: '',
    kind: 'rows',
    rows: [],
  })
}

/**
 * Returns the latest time that the persona names, as it is written. An invalid time only counts if there is no other.
 */
export const resolveLatestUpdatedAt = (
  persona: PersonaEnvelope | null,
  profile: BrainProfile | null,
): string | null => {
  if (!persona) return null
  const { recentActivity, updatedAt } = persona
  const times = [
    recentActivity?.lastRefreshAt,
    recentActivity?.entries[0]?.at,
    updatedAt,
    profile?.meta.updatedAt,
  ]
  let latest: string | null = null
  for (const time of times) if (time && (latest === null || isNewer(time, latest))) latest = time
  return latest
}

const isNewer = (one: string, other: string): boolean => {
  const [time, otherTime] = [Date.parse(one), Date.parse(other)]
  return time > otherTime || (Number.isNaN(otherTime) && !Number.isNaN(time))
}
