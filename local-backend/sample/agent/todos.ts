// The to-dos that the agent suggests to the sample user. Each is about a message in the inbox.

import { GRACE, LUCY } from '../recent/people.ts'

/**
 * An appointment that an action can propose without asking the agent. Day and time are relative or
 * plain numbers, so the entry stays valid on whichever day the sample is used.
 */
export type SampleMeeting = Readonly<{
  title: string
  /**
   * Counted in workdays from today. Five workdays after a Monday is the next Monday, and after a
   * Friday the next Friday, so 5 lies in the next week from any weekday. At a weekend day 0 is
   * Monday, and 2 is the Wednesday after it.
   */
  workday: number
  /**
   * The hour of the day, with fractions for minutes: 12.5 is half past twelve.
   */
  hour: number
  location?: string
  /**
   * Mail addresses, not names.
   */
  attendees?: readonly string[]
}>

/**
 * Every action has a prompt, also one with `quick`, so the agent has something to work with in
 * both cases. `folder` and `meeting` add details for a single kind of quick action. The type does
 * not tie them together, so the compiler does not notice a 'schedule' without a meeting.
 */
type SuggestedAction = Readonly<{
  label: string
  /** The prompt that is sent to the agent. It begins with the name of a scene. */
  prompt: string
  /** The action that the application carries out by itself, without the agent. */
  quick?: 'reply' | 'forward' | 'archive' | 'move' | 'rsvp' | 'schedule'
  /**
   * The target of a 'move'. Without it the action leaves the target open, as the one for new
   * messages does.
   */
  folder?: string
  /**
   * What a 'schedule' proposes. The lunch below is the example.
   */
  meeting?: SampleMeeting
}>

/**
 * Only the message, the category and the two texts are required. The optional fields are spread
 * over the entries, so that the sample shows a to-do with and without each of them.
 */
export type SampleTodo = Readonly<{
  /**
   * There is no message id: provider and subject together say which message is meant. No two
   * entries share this pair, and a new subject in the sample mail has to be repeated here.
   */
  mail: Readonly<{ provider: 'gmail' | 'outlook'; subject: string }>
  category: 'needs_you' | 'site' | 'fyi' | 'cleanup'
  /**
   * Divides 'cleanup' further. Each entry of that category has one, and no other entry does.
   */
  subcategory?: 'Newsletters' | 'Receipts'
  text: string
  intro: string
  /**
   * Heading and text of each section, shown in the order in which the keys are written. The text
   * can hold Markdown, such as bold words and list items separated by \n.
   */
  sections?: Readonly<Record<string, string>>
  /**
   * Left out where nothing remains to be done, as in the to-do that is already done.
   */
  actions?: readonly SuggestedAction[]
  /**
   * The slug identifies the skill, and the display name is meant for reading.
   */
  skills?: readonly Readonly<{ slug: string; displayName: string }>[]
  /** The user's rule that has matched this message. */
  rule?: Readonly<{ slug: string; name: string }>
  /** The category that a second assessment suggests. */
  secondOpinion?: Readonly<{ id: string; name: string; confidence: number }>
  /**
   * Left out means that the to-do is still open.
   */
  isDone?: boolean
}>

/**
 * How many workdays from today are in the next week for certain. At a weekend, day 0 is already next Monday.
 */
const NEXT_WEEK = Temporal.Now.plainDateISO().dayOfWeek > 5 ? 2 : 5

/**
 * One object, shared by several to-dos and by the actions on new mail. A change here reaches all
 * of them, and a variant for one message needs an object of its own.
 */
const ARCHIVE: SuggestedAction = {
  label: 'Archive',
  prompt: 'Permission: archive this message.',
  quick: 'archive',
}

/** The actions that are offered for a new message. */
export const actionsOnNewMail = (sender: string): readonly SuggestedAction[] => [
  { label: 'Reply', prompt: `Question: how shall I answer ${sender}?`, quick: 'reply' },
  { label: 'Move', prompt: 'Permission: move this message.', quick: 'move' },
  ARCHIVE,
]

/**
 * The entries are grouped by category: first what needs the user, then sites, information and
 * cleaning up. Their texts repeat details of the messages, such as the amount of the invoice or
 * the number of the booking, so both must be changed together. The second opinions cover two
 * cases: for the soil report it differs from the category, with a confidence of 0.62, and for the
 * invoice it agrees, with 0.91. The invoice is also the only entry that a rule has matched.
 */
export const SAMPLE_TODOS: readonly SampleTodo[] = [
  {
    mail: { provider: 'gmail', subject: 'Harbour footbridge: the railing' },
    category: 'needs_you',
    text: 'Tell Priya whether you bring the larch samples to the review',
    intro: 'The panel wants to see both versions of the railing, and asks for samples of the wood.',
    sections: {
      'What has changed':
        '- Only **sheet 7** is new since last week.\n- The evening view stands on the first page.',
      'Still open': 'Three boards are on their way from the yard. They should be here in time.',
    },
    actions: [
      { label: 'Reply', prompt: 'Question: how shall I answer Priya?', quick: 'reply' },
      { label: 'Collect the papers', prompt: 'Files: collect what Priya needs for the review.' },
      { label: 'Plan a meeting', prompt: 'Appointment: show Priya the samples before the review.' },
    ],
    skills: [{ slug: 'client-update', displayName: 'Update for a client' }],
  },
  {
    mail: { provider: 'outlook', subject: 'Tender for the school hall' },
    category: 'needs_you',
    text: 'Check the first draft of the fees for the school hall',
    intro: 'Daniel has attached a fee proposal. It has to be in within three weeks, with two references.',
    sections: { Compare: 'Two more site visits are planned than the last time.' },
    actions: [
      { label: 'Compare the fees', prompt: 'Slow: compare the fee proposal with the last two tenders.' },
      { label: 'Reply', prompt: 'Question: how shall I answer Daniel?', quick: 'reply' },
    ],
  },
  {
    mail: { provider: 'gmail', subject: 'Invitation: Design review' },
    category: 'needs_you',
    text: 'Answer the invitation to the design review',
    intro: 'Grace invites to Pier 4. The harbour master comes for the second half.',
    actions: [
      { label: 'Respond', prompt: 'Question: how shall I answer the invitation?', quick: 'rsvp' },
      { label: 'Prepare the meeting', prompt: 'Files: put together what I need for the design review.' },
    ],
    skills: [{ slug: 'meeting-prep', displayName: 'Prepare a meeting' }],
  },
  {
    mail: { provider: 'gmail', subject: 'Lunch next week?' },
    category: 'needs_you',
    text: 'Choose a day for lunch with Lucy',
    intro: 'The place by the lock has opened again, and any day suits her.',
    actions: [
      {
        label: 'Schedule lunch',
        prompt: 'Question: on which day shall I have lunch with Lucy?',
        quick: 'schedule',
        meeting: {
          title: 'Lunch with Lucy',
          workday: NEXT_WEEK,
          hour: 12.5,
          location: 'The place by the lock',
          attendees: [LUCY.address],
        },
      },
      { label: 'Reply', prompt: 'Question: how shall I answer Lucy?', quick: 'reply' },
    ],
  },
  {
    mail: { provider: 'gmail', subject: 'Would you speak at our spring evening?' },
    category: 'needs_you',
    text: 'Say whether you speak at the spring evening',
    intro:
      'Niamh asks for twenty minutes on building by the water. The programme goes to print six weeks before.',
    actions: [
      {
        label: 'Sketch the talk',
        prompt: 'Hello: sketch a talk of twenty minutes about building by the water.',
      },
      { label: 'Reply', prompt: 'Question: how shall I answer Niamh?', quick: 'reply' },
    ],
  },
  {
    mail: { provider: 'outlook', subject: 'Soil report for Mill Lane' },
    category: 'site',
    text: 'Pass the soil report for Mill Lane on to the client',
    secondOpinion: { id: 'clients', name: 'Clients', confidence: 0.62 },
    intro: 'Short piles will do, which saves the client a good deal.',
    actions: [
      { label: 'Forward', prompt: `Files: write a note for ${GRACE.name}.`, quick: 'forward' },
      {
        label: 'File to Clients',
        prompt: 'Permission: move this message to Clients.',
        quick: 'move',
        folder: 'Clients',
      },
    ],
  },
  {
    mail: { provider: 'outlook', subject: 'Insurance certificate' },
    category: 'fyi',
    text: 'The insurance is renewed for another year',
    intro: 'The premium stays the same. The copy for the tender is attached.',
    actions: [ARCHIVE],
  },
  {
    mail: { provider: 'gmail', subject: 'Photos of the model' },
    category: 'fyi',
    text: 'Look at the photos of the model',
    intro: 'Tom took them before anybody could lean on it.',
    isDone: true,
  },
  {
    mail: { provider: 'gmail', subject: 'Your invoice 2041 has been paid' },
    category: 'cleanup',
    subcategory: 'Receipts',
    text: 'Invoice 2041 is paid: €4,860.00',
    intro: 'Lumen & Sons has paid. The money arrives within two working days.',
    rule: { slug: 'invoices', name: 'Invoices' },
    secondOpinion: { id: 'cleanup', name: 'Clean up', confidence: 0.91 },
    actions: [ARCHIVE],
  },
  {
    mail: { provider: 'gmail', subject: 'Your ferry to Skarra is booked' },
    category: 'cleanup',
    subcategory: 'Receipts',
    text: 'Booking TW-48213 for the ferry to Skarra',
    intro: 'Two adults and two bicycles. Be at the pier 30 minutes before departure.',
    actions: [ARCHIVE],
  },
  {
    mail: { provider: 'gmail', subject: 'Larch samples are on their way' },
    category: 'cleanup',
    subcategory: 'Receipts',
    text: 'Three boards of larch have left the yard',
    intro: 'One is oiled, one charred, and one left to go grey by itself.',
    actions: [ARCHIVE],
  },
  {
    mail: { provider: 'gmail', subject: 'Seven small bridges worth a detour' },
    category: 'cleanup',
    subcategory: 'Newsletters',
    text: 'Saltworks Weekly: seven small bridges',
    intro: 'The last keeper of Skarra Point, and why harbour houses wear colour.',
    actions: [ARCHIVE],
  },
]
