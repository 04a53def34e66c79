// The workspaces of the sample user's team chat, with people from their mail and three agents.

import { SAMPLE_DIRECTORY } from './directory.ts'
import { portraitOf } from './portraits.ts'
import { BEN, DANIEL, ELIF, GRACE, JONAS, TOM } from './recent/people.ts'
import type { SampleContact } from './records.ts'

export type ChatAgent = Readonly<{
  id: string
  name: string
  description: string
  /**
   * Where the agent runs. One in the cloud is always available, others run on the user's computer or behind a
   * gateway.
   */
  runtime: 'cloud' | 'local' | 'ostrevel'
  /** Whether the agent is online when the backend starts. */
  isOnline: boolean
  avatar?: string | undefined
  /** A picture of eight rows with eight letters, each of which stands for a colour. */
  pixel?: readonly string[]
}>

export type ChatPost = Readonly<{ from: SampleContact; hoursAgo: number; text: string }>

export type ChatWorkspace = Readonly<{
  id: string
  slug: string
  name: string
  people: readonly SampleContact[]
  agents: readonly ChatAgent[]
  channels: readonly Readonly<{
    id: string
    name: string
    /** The ids of the agents in the channel. All people of the workspace are in every channel. */
    agents: readonly string[]
    posts: readonly ChatPost[]
  }>[]
}>

const [DAGNY, FOLASADE] = SAMPLE_DIRECTORY.outlook

const HOUSE = ['kkkkkkkk', 'kwwrrwwk', 'kwrrrrwk', 'krrrrrrk', 'kwbbbbwk', 'kwbyybwk', 'kwbyybwk', 'kkkkkkkk']

export const CHAT_WORKSPACES: readonly ChatWorkspace[] = [
  {
    id: 'srv_ellison',
    slug: 'ellison-partner',
    name: 'Ellison & Partner',
    people: [ELIF, DANIEL, DAGNY, FOLASADE],
    agents: [
      {
        id: 'agent_drawing_desk',
        name: 'Drawing desk',
        description: 'Looks up plans, revisions and who has them',
        runtime: 'cloud',
        isOnline: true,
        pixel: HOUSE,
      },
      {
        id: 'agent_studio_computer',
        name: 'Studio computer',
        description: 'Works with the files on your own computer',
        runtime: 'local',
        isOnline: true,
        avatar: portraitOf('studio@mailmoor.example'),
      },
    ],
    channels: [
      {
        id: 'design',
        name: 'Design',
        agents: ['agent_drawing_desk', 'agent_studio_computer'],
        posts: [
          { from: ELIF, hoursAgo: 26, text: 'The shelves now end below the windows. Look at sheet 14.' },
          { from: DANIEL, hoursAgo: 25, text: 'Much calmer. I move the sockets along.' },
        ],
      },
      {
        id: 'office',
        name: 'Office',
        agents: ['agent_drawing_desk'],
        posts: [{ from: DAGNY, hoursAgo: 5, text: 'Hours for last week, please, before you forget them.' }],
      },
      { id: 'lunch', name: 'Lunch', agents: [], posts: [] },
    ],
  },
  {
    id: 'srv_boathouse',
    slug: 'boathouse',
    name: 'Boathouse',
    people: [GRACE, BEN, TOM, JONAS],
    agents: [
      {
        id: 'agent_site_office',
        name: 'Site office',
        description: 'Keeps the diary of the site, on the computer in the container',
        runtime: 'ostrevel',
        isOnline: false,
      },
    ],
    channels: [
      {
        id: 'reading-room',
        name: 'Reading room',
        agents: ['agent_site_office'],
        posts: [
          { from: GRACE, hoursAgo: 50, text: 'The board likes the stove. It wants to know what it costs.' },
          { from: TOM, hoursAgo: 3, text: 'The model is dry. I bring it to the next meeting.' },
        ],
      },
      { id: 'permits', name: 'Permits', agents: [], posts: [] },
    ],
  },
]
