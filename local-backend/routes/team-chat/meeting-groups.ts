/*
 * Connects calendar meetings with group channels in the team chat. A group is found by workspace
 * and the meeting's `ical_uid`; looking it up and creating it give the same form of answer, and
 * `created` tells them apart. Invitations go to a channel by its id and need no meeting.
 */
import { z } from 'zod'
import { type Answer, json, Refusal } from '../../answers.ts'
import { type MeetingChat, meetingChats } from '../../team-chat/meeting-groups.ts'
import { teamChatRoute } from '../../team-chat/team-chat-route.ts'

const WORKSPACE = '/api/digital-employee/servers/{id}'

/**
 * Shared by both routes, so that spaces around the id make no difference between creating a group
 * and finding it.
 */
const Uid = z.string().trim().min(1)
const Meeting = z.object({
  ical_uid: Uid,
  title: z.string().min(1),
  attendee_emails: z.array(z.string()),
  organizer_email: z.string().optional(),
})
const Invitation = z.object({ email: z.email(), channel_id: z.string().min(1) })

/**
 * `added_count` is derived: 5 guests of whom 2 are absent give 3, and those 2 are listed in
 * `unresolved_attendees`.
 */
const groupAnswer = ({ channel, guests, absentGuests }: MeetingChat, isNew = false): Answer => {
  const { workspace } = channel
  return json({
    channel: { id: channel.id, channel_type: channel.type, display_name: channel.name },
    workspace: { id: workspace.id, slug: workspace.slug },
    created: isNew,
    attendee_count: guests.length,
    added_count: guests.length - absentGuests.length,
    unresolved_attendees: absentGuests,
  })
}

export default [
  teamChatRoute(`GET ${WORKSPACE}/calendar-channels`, (request, chat, store) => {
    const { ical_uid: uid } = request.readQuery(z.object({ ical_uid: Uid }))
    const group = store.of(meetingChats).find(chat.workspace(request.parameters.id), uid)
    if (!group) throw new Refusal(404, 'calendar_channel_not_found', 'This meeting has no group')
    return groupAnswer(group)
  }),

  teamChatRoute(`POST ${WORKSPACE}/calendar-channels`, (request, chat, store) => {
    const { ical_uid: icalUid, title, ...meeting } = request.readBody(Meeting)
    // The organizer comes first. If there is none, an empty address takes that place, and an
    // organizer who is also an attendee appears twice; `create` receives the list like that.
    const guests = [meeting.organizer_email ?? '', ...meeting.attendee_emails]
    const workspace = chat.workspace(request.parameters.id)
    const { group, isNew } = store.of(meetingChats).create(workspace, { icalUid, title, guests })
    return groupAnswer(group, isNew)
  }),

  teamChatRoute(`POST ${WORKSPACE}/invites`, (request, chat, store) => {
    const { email, channel_id: channelId } = request.readBody(Invitation)
    store.of(meetingChats).invite(chat.channel(channelId), email)
    return json({ invited: true })
  }),
]
