// The catalogue of published skills for mail.

type Texts = Readonly<Record<'en-US' | 'de-DE', string>>

/**
 * One entry of the catalogue. All parts are read-only, since the entries are shared constants.
 */
export type PublishedSkill = Readonly<{
  /**
   * Differs for each entry of the catalogue and stays the same in both languages, unlike the
   * names.
   */
  slug: string
  publisherId: string
  publisherName: string
  /**
   * `Texts` requires both languages, so an entry without one of them does not compile. The same
   * holds for the descriptions and the subtitles.
   */
  names: Texts
  descriptions: Texts
  /** The mail to which the skill applies: what a search for these words would find. */
  triggerCondition: string
  /**
   * The name of an icon, not a path or an image.
   */
  icon: string
  /** Set for skills that the agent's home offers. The prompt begins with the name of a scene. */
  home?: Readonly<{ order: number; subtitles: Texts; starterPrompt: string }>
}>

/**
 * Spread into each entry, so that the publisher is the same everywhere and changes in one place.
 */
const PUBLISHER = { publisherId: 'sample-publisher', publisherName: 'Sample skills' } as const

/**
 * The position in this list is not the order on the agent's home. There `order` counts:
 * `find-it-for-me` is 1, `meeting-prep` is 2 and `travel-plan` is 3, although the last comes first
 * here. Entries without `home`, such as `newsletter-digest`, are in the catalogue only. A new
 * entry with `home` needs an `order` that is still free. The starter prompt of `find-it-for-me`
 * begins with "Slow", the name of the scene in `slow.ts`, so the two have to be renamed together.
 */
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
    home: {
      order: 3,
      subtitles: { 'en-US': 'Tickets and times in one list', 'de-DE': 'Tickets und Zeiten in einer Liste' },
      starterPrompt: 'Question: which journey shall I put in order?',
    },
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
      'de-DE': 'Listet Fragen auf, die noch auf deine Antwort warten',
    },
    triggerCondition: 'question',
    icon: 'help',
  },
  {
    ...PUBLISHER,
    slug: 'find-it-for-me',
    names: { 'en-US': 'Find it for me', 'de-DE': 'Finde es für mich' },
    descriptions: {
      'en-US': 'Looks for a message or a file that you only half remember',
      'de-DE': 'Sucht eine Nachricht oder Datei, an die du dich nur halb erinnerst',
    },
    triggerCondition: 'find',
    icon: 'search',
    home: {
      order: 1,
      subtitles: {
        'en-US': 'Messages and files, by what you remember',
        'de-DE': 'Nachrichten und Dateien nach deiner Erinnerung',
      },
      starterPrompt: 'Slow: look through my mail for something that I only half remember.',
    },
  },
  {
    ...PUBLISHER,
    slug: 'meeting-prep',
    names: { 'en-US': 'Prepare a meeting', 'de-DE': 'Termin vorbereiten' },
    descriptions: {
      'en-US': 'Puts together who comes, what was agreed and what is still open',
      'de-DE': 'Stellt zusammen, wer kommt, was vereinbart wurde und was noch offen ist',
    },
    triggerCondition: 'meeting',
    icon: 'calendar',
    home: {
      order: 2,
      subtitles: {
        'en-US': 'Who comes, and what is open',
        'de-DE': 'Wer kommt und was noch offen ist',
      },
      starterPrompt: 'Files: put together what I need for my next meeting.',
    },
  },
]
