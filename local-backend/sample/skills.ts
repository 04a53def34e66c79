// The catalogue of skills for mail that others have published.

export type PublishedSkill = Readonly<{
  slug: string
  publisherId: string
  publisherName: string
  names: Readonly<Record<'en-US' | 'de-DE', string>>
  descriptions: Readonly<Record<'en-US' | 'de-DE', string>>
  /** The mail that a search for these words would mean. */
  triggerCondition: string
  icon: string
}>

const PUBLISHER = { publisherId: 'sample-publisher', publisherName: 'Sample skills' } as const

export const SKILL_CATALOGUE: readonly PublishedSkill[] = [
  {
    ...PUBLISHER,
    slug: 'travel-plan',
    names: { 'en-US': 'Travel plan', 'de-DE': 'Reiseplan' },
    descriptions: {
      'en-US': 'Puts tickets and bookings in the order of the journey',
      'de-DE': 'Ordnet Tickets und Buchungen nach dem Ablauf der Reise',
    },
    triggerCondition: 'booking',
    icon: 'plane',
  },
  {
    ...PUBLISHER,
    slug: 'newsletter-digest',
    names: { 'en-US': 'Newsletter digest', 'de-DE': 'Newsletter in Kürze' },
    descriptions: {
      'en-US': 'Sums up the newsletters of the week in a few lines',
      'de-DE': 'Fasst die Newsletter der Woche in wenigen Zeilen zusammen',
    },
    triggerCondition: 'newsletter',
    icon: 'newspaper',
  },
  {
    ...PUBLISHER,
    slug: 'open-questions',
    names: { 'en-US': 'Open questions', 'de-DE': 'Offene Fragen' },
    descriptions: {
      'en-US': 'Lists the questions that still wait for your answer',
      'de-DE': 'Listet Fragen auf, die noch auf Ihre Antwort warten',
    },
    triggerCondition: 'question',
    icon: 'help',
  },
]
