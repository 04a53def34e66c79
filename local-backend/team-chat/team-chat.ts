// The sample user's team chat: workspaces, channels and posts, all in memory.

import { randomUUID } from 'node:crypto'
import { Refusal } from '../answers.ts'
import { CHAT_WORKSPACES, type ChatAgent, type ChatWorkspace } from '../sample/team-chat.ts'
import type { UserStore } from '../store/user-store.ts'

const HOUR_MS = 3_600_000
/** Ids of posts are numbers that grow with time, and this is the first one. */
const FIRST_POST_ID = 700_000_001

export type Actor = Readonly<{ type: 'human' | 'agent' | 'system'; id: string; name: string }>

export type Post = Readonly<{
  id: string
  sender: Actor
  text: string
  sentAt: number
  /** The id that the sender's application has given it. */
  muid?: string | undefined
  /** Names of the files that were sent with the post. */
  attachments?: readonly string[]
}>

export type Channel = Readonly<{
  id: string
  type: 'group' | 'dm' | 'thread'
  name: string
  workspace: ChatWorkspace
  members: readonly Actor[]
  /** The channel to which a thread belongs. */
  parentId?: string
  /** All posts, the oldest first. */
  posts: Post[]
}>

const SYSTEM: Actor = { type: 'system', id: 'system', name: 'Dezarud' }

const actorOfAgent = ({ id, name }: ChatAgent): Actor => ({ type: 'agent', id, name })

export const peopleOf = ({ people }: ChatWorkspace): readonly (Actor & Readonly<{ address: string }>)[] =>
  people.map(({ name, address }) => ({
    type: 'human',
    id: `human_${address.replace(/\W+/g, '_')}`,
    name,
    address,
  }))

/** Replaces the ids of mentioned members by their names. */
export const readableText = ({ members }: Channel, text: string): string =>
  text.replace(/<@([\w-]+)>/g, (mention, mentionedId: string) => {
    const member = members.find(({ id }) => id === mentionedId)
    return member ? `@${member.name}` : mention
  })

const notFound = (what: string): Refusal => {
  const message = `There is no such ${what}`
  return new Refusal(404, `${what}_not_found`, message, { detail: message })
}

export class TeamChat {
  /** The user, as others see them. */
  readonly me: Actor
  readonly workspaces = CHAT_WORKSPACES
  readonly #channels = new Map<string, Channel>()
  #nextPostId = FIRST_POST_ID

  constructor(userName: string) {
    this.me = { type: 'human', id: 'human_me', name: userName }
    for (const workspace of this.workspaces) this.#openSampleChannels(workspace)
  }

  workspace(id: string): ChatWorkspace {
    const workspace = this.workspaces.find(one => one.id === id)
    if (!workspace) throw notFound('workspace')
    return workspace
  }

  agent(id: string): Readonly<{ agent: ChatAgent; workspace: ChatWorkspace }> {
    for (const workspace of this.workspaces) {
      const agent = workspace.agents.find(one => one.id === id)
      if (agent) return { agent, workspace }
    }
    throw notFound('agent')
  }

  channel(id: string): Channel {
    const channel = this.#channels.get(id)
    if (!channel) throw notFound('channel')
    return channel
  }

  channelsOf(workspace: ChatWorkspace): readonly Channel[] {
    return [...this.#channels.values()].filter(channel => channel.workspace === workspace)
  }

  open(details: Omit<Channel, 'id' | 'posts'>, id = `channel_${randomUUID()}`): Channel {
    const channel = { id, ...details, posts: [] }
    this.#channels.set(id, channel)
    return channel
  }

  /** Opens the direct channel with a person or an agent. Each has only one. */
  openDirect(workspace: ChatWorkspace, type: 'human' | 'agent', actorId: string): Channel {
    const actors = type === 'agent' ? workspace.agents.map(actorOfAgent) : peopleOf(workspace)
    const actor = actors.find(({ id }) => id === actorId)
    if (!actor) throw notFound('member')
    const isTheirs = (channel: Channel) =>
      channel.type === 'dm' && channel.members.some(({ id }) => id === actorId)
    return (
      this.channelsOf(workspace).find(isTheirs) ??
      this.open({ type: 'dm', name: actor.name, workspace, members: [this.me, actor] })
    )
  }

  /** Opens the thread in which an agent works on one of the user's conversations. Each pair has only one. */
  openThread(parent: Channel, projectId: string, agentId: string): Channel {
    const id = `thread_${projectId}_${agentId}`
    const { workspace, members, name } = parent
    return (
      this.#channels.get(id) ??
      this.open({ type: 'thread', name, workspace, members, parentId: parent.id }, id)
    )
  }

  /** Adds a post. Its sender is the user unless another one is named. */
  post({ posts }: Channel, post: Pick<Post, 'text'> & Partial<Post>): Post {
    const sent = { id: String(this.#nextPostId++), sender: this.me, sentAt: Date.now(), ...post }
    posts.push(sent)
    return sent
  }

  announce(channel: Channel, text: string): void {
    this.post(channel, { sender: SYSTEM, text })
  }

  #openSampleChannels(workspace: ChatWorkspace): void {
    const people = peopleOf(workspace)
    for (const { id, name, agents, posts } of workspace.channels) {
      const present = workspace.agents.filter(agent => agents.includes(agent.id)).map(actorOfAgent)
      const channel = this.open(
        { type: 'group', name, workspace, members: [this.me, ...people, ...present] },
        id,
      )
      for (const { from, hoursAgo, text } of posts) {
        const sender = people.find(({ address }) => address === from.address)
        this.post(channel, { sender, text, sentAt: Date.now() - hoursAgo * HOUR_MS })
      }
    }
  }
}

/** The team chat of the sample user. Other users have none. */
export const teamChat = ({ user }: UserStore): TeamChat => new TeamChat(user.name)
