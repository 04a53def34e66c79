// The sample user's conversations with the agent from the last weeks.

import type { Delivery } from '../../agent/delivery.ts'
import type { AgentProject } from '../../agent/project-records.ts'
import { GRACE, TOM } from '../recent/people.ts'
import { attachedFile, readSampleFile } from '../sample-files.ts'
import { bridgeHandbook, renderedHandbook } from './bridge-handbook.ts'
import { renderedReviewSlides, reviewSlides } from './review-slides.ts'

/**
 * Takes its first fields from AgentProject, so a change of their types there shows up here when
 * compiling. Every conversation has an id and a name. The other picked fields are set only where a
 * conversation differs from the plain case: it is pinned, shared, started by a schedule or owned
 * by somebody else.
 */
export type SampleConversation = Pick<
  AgentProject,
  'id' | 'name' | 'origin' | 'isPinned' | 'owner' | 'sharing'
> &
  Readonly<{
    /**
     * The age in days, with fractions: 0.2 is 4.8 hours and 0.9 is 21.6 hours. An age instead of a
     * fixed time keeps the conversations recent, whenever the sample is used.
     */
    daysAgo: number
    /** What was said. The user begins, then both take turns. */
    said: readonly string[]
    /** Earlier chat sessions of the same conversation, the newest first. */
    earlier?: readonly (readonly string[])[]
    /**
     * The contents are ready as soon as this module is loaded, because the list below calls the
     * functions that build or read them. An error in one of them would therefore already stop the
     * import.
     */
    files?: readonly Delivery[]
    /**
     * A tool call that the agent makes before its first answer: the tool's name and its result for a project.
     */
    shows?: readonly [tool: string, answer: (projectId: string) => string]
  }>

/**
 * Ordered from the newest to the oldest, from 0.2 to 36.1 days, and each id occurs once. Every
 * list of turns, also of the earlier sessions, has an even length, so the agent has the last word.
 * The position alone tells who speaks: a turn added or removed by itself would swap the speakers
 * of all that follow. What the agent says also has to agree with the files: the footbridge answer
 * speaks of three files and a handbook, the review of five slides. `shows` holds the function
 * itself, because the project id is passed only when it is called.
 */
export const SAMPLE_CONVERSATIONS: readonly SampleConversation[] = [
  {
    id: 'sample-references',
    name: 'References for the school hall',
    daysAgo: 0.2,
    said: [
      'Who could write a reference for the tender of the school hall?',
      'The library and Nordkai fit best: both are public buildings, and both were finished in time.',
      'Which of them answered faster the last time?',
      'Nordkai, on the same day. The library took two weeks.',
    ],
  },
  {
    id: 'sample-review',
    name: 'Slides for the design review',
    daysAgo: 0.9,
    isPinned: true,
    sharing: { isPrivate: true, readPermissions: [TOM.address], writePermissions: [GRACE.address] },
    said: [
      'Make a few slides for the design review: railing, lighting, and the ramp.',
      'Five are ready: the three questions in the order of the invitation, a title, and a picture at the end.',
    ],
    files: reviewSlides(),
    shows: ['render_slides', renderedReviewSlides],
  },
  {
    id: 'sample-site-report-2',
    name: 'Weekly site report',
    daysAgo: 1.4,
    origin: 'scheduled_run',
    said: [
      'Weekly site report',
      'Two sites this week. At the footbridge the railing is decided; at Mill Lane the soil report has come.',
    ],
  },
  {
    id: 'sample-bergen',
    name: 'Three days in Bergen',
    daysAgo: 2.3,
    said: [
      'Plan three days in Bergen around the exhibition. I like boats and old wood.',
      'Day one: the exhibition, then the old wharf. Day two: the ferry along the fjord. Day three: the fishery museum, and the train at four.',
      'Is there time for a swim?',
      'On the second evening. The sea bath is open until nine.',
    ],
  },
  {
    id: 'sample-bridge',
    name: 'Papers of the canal footbridge',
    daysAgo: 3.1,
    said: [
      'Put the papers about the care of the canal footbridge together for the harbour office.',
      'Three files are ready: the care, the drawings, and when the lamps go on. The handbook for the office has three pages to print.',
    ],
    files: [
      {
        path: 'Care of the bridge.md',
        description: 'What to do with the deck, and when',
        content: readSampleFile('Care of the bridge.md').toString(),
      },
      {
        path: 'Drawings as built.pdf',
        description: 'The last set of plans',
        content: attachedFile('Drawings as built.pdf'),
      },
      {
        path: 'lamps.json',
        description: 'When each lamp goes on',
        content: readSampleFile('lamps.json').toString(),
      },
      bridgeHandbook(),
    ],
    shows: ['render_doc', renderedHandbook],
  },
  {
    id: 'sample-larch',
    name: 'Larch or oak for the deck',
    daysAgo: 5.6,
    said: [
      'What speaks for larch, and what for oak, if the deck is wet half of the year?',
      'Larch is lighter and costs less; oak lasts longer in the splash zone. Most harbours use oak below the tide line and larch above.',
    ],
  },
  {
    id: 'sample-boathouse',
    name: 'Boathouse reading room',
    daysAgo: 8.2,
    isPinned: true,
    said: [
      'Where did we leave the stove?',
      'It stands on the north wall, and the flue goes through the old chimney. The permit is still open.',
      'Write down what Grace has to decide.',
      'Three things: the colour of the shelves, the lamp above the large table, and whether the stove stays.',
    ],
    earlier: [
      [
        'Compare the three stoves from last week.',
        'The small one is enough for the room. The large one needs a second air inlet.',
        'Then we take the small one.',
        'I have noted it.',
      ],
      [
        'We turn a boathouse into a reading room. What do I have to ask the city?',
        'The change of use, the flue, and the jetty. The last one takes longest.',
      ],
    ],
  },
  {
    id: 'sample-easel',
    name: 'An easel that folds',
    daysAgo: 11.5,
    said: [
      'Find an easel for my father. He paints outside, and he is tall.',
      'A folding one of beech goes up to 2.3 m and weighs four kilos. It also stands on sand.',
    ],
  },
  {
    id: 'sample-harbour-club',
    name: 'Questions of the rowing club',
    daysAgo: 13.8,
    owner: { id: '9b1f0c7e-2d64-4a8b-8f35-c1e7a4d90b26', name: GRACE.name },
    sharing: {
      isPrivate: true,
      readPermissions: ['mara.ellison@mailmoor.example'],
      writePermissions: [],
    },
    said: [
      'Collect what the rowing club has asked about the headroom.',
      'Two questions: whether an eight fits under span B at high tide, and who closes the quay during the lift.',
    ],
  },
  {
    id: 'sample-fees',
    name: 'Fees for small sites',
    daysAgo: 17.3,
    said: [
      'Have we ever been too cheap with small sites?',
      'Three of the last five took more visits than planned. Two more in the offer would have covered it.',
    ],
  },
  {
    id: 'sample-intern',
    name: 'An intern for the summer',
    daysAgo: 22.7,
    said: [
      'What would an intern do in the studio for three months?',
      'A month of models with Tom, a month on site, and a small project of their own.',
    ],
  },
  {
    id: 'sample-talk',
    name: 'Twenty minutes about water',
    daysAgo: 29.4,
    said: [
      'Help me to begin a talk about building by the water.',
      'Begin with the sound: what a quay sounds like at six in the morning, before anybody builds there.',
    ],
  },
  {
    id: 'sample-keys',
    name: 'Who has a key',
    daysAgo: 36.1,
    said: [
      'Make a list of who has a key to the studio.',
      'Elif, Daniel, Ben and the bakery. Ben has lost his twice.',
    ],
  },
]
