// What the assistant has learned about the sample user.

export type PersonaItem = Readonly<Record<string, unknown> & { id: string }>

export type PersonaSection = Readonly<{ id: string; title: string }> &
  (
    | Readonly<{ kind: 'rows'; rows: readonly PersonaItem[] }>
    | Readonly<{ kind: 'cards'; cards: readonly PersonaItem[] }>
  )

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
      { id: 'clients', value: 'Clients', detail: 'Mail from people who build with us', collapse_view: false },
      { id: 'site', value: 'On site', detail: 'Deliveries, craftsmen and inspections', collapse_view: false },
      { id: 'later', value: 'Can wait', detail: 'Newsletters, offers and receipts', collapse_view: true },
    ],
  },
]

/** Whoever has no categories of their own gets these. */
export const DEFAULT_CATEGORIES: readonly PersonaItem[] = [
  {
    id: 'upcoming',
    value: 'Upcoming',
    detail: 'Meetings, travel and dates that come near',
    collapse_view: false,
  },
  { id: 'needs_you', value: 'Needs you', detail: 'Somebody waits for an answer', collapse_view: false },
  { id: 'fyi', value: 'Good to know', detail: 'Worth reading, with nothing to do', collapse_view: false },
  { id: 'cleanup', value: 'Clean up', detail: 'Can be archived unread', collapse_view: true },
]
