// The group chats of meetings. A meeting is identified by its iCalendar UID, which is the same for all
// guests.

import { Refusal } from '../answers.ts'
import { type Mailboxes, mailboxes } from '../mail/mailboxes.ts'
import type { ChatWorkspace } from '../sample/team-chat.ts'
import type { UserStore } from '../store/user-store.ts'
import { type Channel, peopleOf, type TeamChat, teamChat } from './team-chat.ts'

export type MeetingChat = Readonly<{
  channel: Channel
  /** Addresses of all guests, including the organiser's. */
  guests: readonly string[]
  /** Addresses of guests who do not belong to the workspace. */
  absentGuests: readonly string[]
}>

const lowerCase = (addresses: readonly string[]): string[] => [
  ...new Set(addresses.map(address => address.trim().toLowerCase()).filter(Boolean)),
]

export class MeetingChats {
  readonly #chat: TeamChat
  readonly #mailboxes: Mailboxes
  readonly #groups = new Map<string, MeetingChat>()
  /** Who was asked to join, by channel and address. No mail is sent. */
  readonly #invited = new Set<string>()

  constructor(chat: TeamChat, mailboxes: Mailboxes) {
    this.#chat = chat
    this.#mailboxes = mailboxes
  }

  find(workspace: ChatWorkspace, icalUid: string): MeetingChat | undefined {
    const group = this.#groups.get(icalUid)
    return group?.channel.workspace === workspace ? group : undefined
  }

  /**
   * Creates the group of a meeting, which has only one across all workspaces. Guests who belong to the
   * workspace join at once.
   */
  create(
    workspace: ChatWorkspace,
    meeting: Readonly<{ icalUid: string; title: string; guests: readonly string[] }>,
  ): Readonly<{ group: MeetingChat; isNew: boolean }> {
    const { icalUid, title } = meeting
    const earlier = this.#groups.get(icalUid)
    if (earlier) return { group: earlier, isNew: false }
    const guests = lowerCase(meeting.guests)
    const people = peopleOf(workspace).filter(({ address }) => guests.includes(address))
    const knownAddresses = [
      ...people.map(({ address }) => address),
      ...this.#mailboxes.all.map(({ owner }) => owner.address),
    ]
    const members = [this.#chat.me, ...people]
    const channel = this.#chat.open({ type: 'group', name: title, workspace, members })
    this.#chat.announce(channel, `The guests of "${title}" talk here.`)
    const group = {
      channel,
      guests,
      absentGuests: guests.filter(address => !knownAddresses.includes(address)),
    }
    this.#groups.set(icalUid, group)
    return { group, isNew: true }
  }

  /** Invites a guest, once only. Addresses that could exist are refused. */
  invite(channel: Channel, email: string): void {
    const [address = ''] = lowerCase([email])
    if (!address.endsWith('.example'))
      throw new Refusal(403, 'org_boundary', 'This address is outside the organization')
    const key = `${channel.id} ${address}`
    if (this.#invited.has(key)) throw new Refusal(409, 'cooldown', 'Recently invited')
    this.#invited.add(key)
  }
}

export const meetingChats = (store: UserStore): MeetingChats =>
  new MeetingChats(store.of(teamChat), store.of(mailboxes))
