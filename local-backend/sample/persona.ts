// What the assistant has learned about the sample user.

export type PersonaItem = Readonly<Record<string, unknown> & { id: string }>

/**
 * The kind tells which list a section has: "rows" comes with rows and "cards" with cards, so
 * checking it narrows the type before either is read. Items are loose on purpose of the type: only
 * the id is checked, and every other field is unknown. A misspelled field therefore compiles, and
 * code that reads one has to test its type first.
 */
export type PersonaSection = Readonly<{ id: string; title: string; rightMeta?: string }> &
  (
    | Readonly<{ kind: 'rows'; rows: readonly PersonaItem[] }>
    | Readonly<{ kind: 'cards'; cards: readonly PersonaItem[] }>
  )

/** The categories of a user who has not created any. */
export const DEFAULT_CATEGORIES: readonly PersonaItem[] = [
  {
    id: 'upcoming',
    value: 'Upcoming',
    detail: 'Appointments, travel and dates that come near',
    collapse_view: false,
  },
  { id: 'needs_you', value: 'Needs you', detail: 'Somebody waits for an answer', collapse_view: false },
  { id: 'fyi', value: 'Good to know', detail: 'Worth reading, with nothing to do', collapse_view: false },
  { id: 'cleanup', value: 'Clean up', detail: 'Can be archived unread', collapse_view: true },
]

/**
 * Section ids are referred to by SAMPLE_UPDATES, whose "changed" lists name habits, projects,
 * people and about-you, so rename them together. The categories at the end are built around the
 * defaults: slice(0, 2) puts Upcoming and Needs you first, three own categories follow, and
 * slice(2) adds Good to know and Clean up, seven rows in all. Adding or moving a default shifts
 * that split. In the same rows, zara_category_id holds the id of a category: "clients" names its
 * own row and has agreement true, while "site" names "later" and has false.
 */
export const SAMPLE_PERSONA: readonly PersonaSection[] = [
  {
    id: 'about-you',
    title: 'About you',
    kind: 'rows',
    rows: [
      { id: 'work', label: 'Work', value: 'Architect with an office of her own, Ellison & Partner' },
      { id: 'project', label: 'Now', value: 'Turns a boathouse into a reading room' },
      { id: 'meetings', label: 'Meetings', value: 'Prefers them in the morning, and none on Fridays' },
    ],
  },
  {
    id: 'mailboxes',
    title: 'Your mailboxes',
    kind: 'rows',
    // One row for each provider. Only connected ones are shown.
    rows: [
      {
        id: 'outlook',
        statusTag: { label: 'Office', tone: 'info' },
        priorityChip: 'First',
        value: 'Ellison & Partner',
        trailingMeta: 'Outlook',
        detail: 'Clients, planners and the site. Answered on the same day.',
      },
      {
        id: 'gmail',
        statusTag: { label: 'Private', tone: 'neutral' },
        value: 'Friends, travel and shops',
        trailingMeta: 'Gmail',
      },
      {
        id: 'imap',
        statusTag: { label: 'Family', tone: 'success' },
        value: 'School, doctors and the house',
        trailingMeta: 'IMAP',
      },
    ],
  },
  {
    id: 'people',
    title: 'People who matter',
    kind: 'cards',
    cards: [
      {
        id: 'grace',
        title: 'Grace Adeyemi',
        meta: ['Client'],
        body: 'Decides about the boathouse, and likes a short answer on the same day.',
      },
      {
        id: 'tom',
        title: 'Tom Whitcombe',
        meta: ['Atelier 9'],
        body: 'Makes the models and sends samples of wood. Jokes are welcome.',
      },
    ],
  },
  {
    id: 'projects',
    title: 'What you work on',
    kind: 'cards',
    cards: [
      {
        id: 'boathouse',
        title: 'Boathouse reading room',
        meta: ['On site', 'Until autumn'],
        body: 'The old roof stays. Shelves, light and the stove are still to be decided.',
        bullets: [
          { name: 'Next', detail: 'the window frames' },
          { name: 'Waits for', detail: 'the permit for the jetty' },
        ],
      },
      {
        id: 'drawings',
        title: 'BH-204',
        monoTitle: true,
        meta: ['Drawings'],
        description: 'This number in a subject means the current set of plans.',
      },
    ],
  },
  {
    id: 'habits',
    title: 'How you handle mail',
    kind: 'rows',
    rows: [
      { id: 'first', ordinal: 1, label: 'Morning', value: 'Reads everything from the site first' },
      { id: 'second', ordinal: 2, label: 'Noon', value: 'Answers clients, with dates and prices checked' },
      { id: 'topics', label: 'Reads at once', value: '', tags: ['Permits', 'Deliveries', 'School'] },
      {
        id: 'health',
        label: 'Health',
        value: 'Has a check-up every spring',
        sensitive: true,
        detail: 'From reminders of the practice',
      },
      {
        id: 'lunch',
        label: 'Lunch',
        value: 'Often at one, near the office',
        warn: 'Seen only twice so far',
      },
    ],
  },
  {
    id: 'how-you-write',
    title: 'How you write',
    kind: 'rows',
    rows: [
      { id: 'tone', value: 'Short paragraphs, friendly and to the point', source: 'auto', enabled: true },
      { id: 'dates', value: 'Write dates as 3 May, never as 5/3', source: 'user', enabled: true },
    ],
  },
  {
    id: 'todo-classification',
    title: 'Categories',
    kind: 'rows',
    rows: [
      ...DEFAULT_CATEGORIES.slice(0, 2),
      {
        id: 'clients',
        value: 'Clients',
        detail: 'Mail from people who build with us',
        collapse_view: false,
        zara_category_id: 'clients',
        zara_category_name: 'Clients',
        zara_confidence: 0.93,
        zara_agreement: true,
      },
      {
        id: 'site',
        value: 'On site',
        detail: 'Deliveries, craftsmen and inspections',
        collapse_view: false,
        zara_category_id: 'later',
        zara_category_name: 'Can wait',
        zara_confidence: 0.58,
        zara_agreement: false,
      },
      { id: 'later', value: 'Can wait', detail: 'Newsletters, offers and receipts', collapse_view: true },
      ...DEFAULT_CATEGORIES.slice(2),
    ],
  },
]

/** What the assistant learned before the backend started, the newest first. */
export const SAMPLE_UPDATES = [
  {
    hoursAgo: 3,
    account: 'm.ellison@ellison-partner.example',
    summary: 'You now answer the site before your clients.',
    changed: ['habits'],
    evidence: 6,
  },
  {
    hoursAgo: 27,
    account: 'm.ellison@ellison-partner.example',
    summary: 'The boathouse waits for the permit for the jetty.',
    changed: ['projects'],
    evidence: 4,
  },
  {
    hoursAgo: 75,
    account: 'mara.ellison@mailmoor.example',
    summary: 'Tom Whitcombe sends samples of wood, not only models.',
    changed: ['people', 'projects'],
    evidence: 2,
  },
  {
    hoursAgo: 240,
    account: 'mara@ellison-home.example',
    summary: '',
    changed: ['about-you'],
    evidence: 1,
  },
] as const
