/*
 * Plays an agent that arranges a meeting with the sender of a message. The message is looked up
 * from the prompt, the user picks a time, and that one time goes into both a draft answer and a
 * calendar event. The two are delivered together as files for the user to read. Without a message
 * the scene ends after one sentence.
 */
import type { Scene, SceneAgent } from '../../agent/scene.ts'
import { scriptedText } from '../../ai/scripted-text.ts'
import { PLATFORMS } from '../../calendar/calendars.ts'
import { timeOfPlanned } from '../../calendar/planned-time.ts'
import { mailboxes } from '../../mail/mailboxes.ts'
import { draftFile, eventFile } from '../proposed-files.ts'

/**
 * The label is also the key by which the user's answer is found again, so labels must be unique.
 * The first entry serves as the default.
 */
const TIMES = [
  { label: 'Morning', description: 'At ten, before the site visit', hour: 10 },
  { label: 'Afternoon', description: 'At three, with time to spare', hour: 15 },
] as const

/**
 * Without `as const` these values would be plain strings, which the type of the formatting options
 * does not accept.
 */
const WORDED = { weekday: 'long', day: 'numeric', month: 'long', hour: 'numeric', minute: '2-digit' } as const

/**
 * Asks the user for a time, answers the message that the prompt is about, and plans a meeting with its
 * sender.
 */
const appointment: Scene = {
  name: 'appointment',
  async play(agent) {
    const letter = findLetter(agent)
    if (!letter) return agent.say('Ask me about a message, and I plan to meet whoever wrote it.')
    const { mailbox, message } = letter
    const { from, subject } = message
    const account = mailbox.owner.address
    await agent.say(
      `I answer ${from.name} and plan an hour for the two of you. Two working days from now you have time.`,
    )
    // Takes the first answer to the first question. The defaults cover an empty list at either
    // level.
    const [[answer = ''] = []] = await agent.ask([
      {
        header: 'Time',
        question: `When shall ${from.name} come?`,
        options: TIMES.map(({ label, description }) => ({ label, description })),
      },
    ])
    // An answer that is none of the labels, such as the user's own words, falls back to the
    // morning at ten.
    const { hour } = TIMES.find(({ label }) => label === answer) ?? TIMES[0]
    // The 2 has to agree with the "two working days" announced above.
    const time = timeOfPlanned({ workday: 2, hour })
    const text = scriptedText(
      `come to the studio on ${Temporal.PlainDateTime.from(time.start).toLocaleString('en-GB', WORDED)}.`,
    )
    // The prefix is recognised in any case, so "RE: Lunch" stays as it is and "Lunch" becomes "Re:
    // Lunch".
    const reply = {
      to: from.address,
      account,
      subject: /^re:/i.test(subject) ? subject : `Re: ${subject}`,
      'reply-to-message-id': message.id,
    }
    // Uses the same account as the answer, so both belong to the mailbox that holds the message.
    const meeting = {
      action: 'create',
      provider: PLATFORMS[mailbox.provider],
      account,
      summary: `Meeting with ${from.name}`,
      location: 'Studio, large table',
      attendees: from.address,
    }
    await agent.deliver([
      { path: 'Answer.vedovud', description: `Answer to ${from.name}`, content: draftFile(text, reply) },
      {
        path: 'Meeting.qorcal',
        description: `An hour with ${from.name}`,
        content: eventFile(meeting, time),
      },
    ])
    await agent.say('Read both, and change what you like. Nothing leaves before you send it.')
  },
}

/**
 * Reads the id from a prompt line such as "[anchors: message_id=abc1]", which gives "abc1": the id
 * ends at a space or a bracket. If the line has several, the last one counts. The result is the
 * first mailbox that has the message, together with it, or undefined.
 */
const findLetter = ({ prompt, store }: SceneAgent) => {
  const id = /^\[anchors: .*\bmessage_id=([^\s\]]+)/m.exec(prompt)?.[1]
  return store
    .of(mailboxes)
    .all.flatMap(mailbox => {
      const message = mailbox.find(id)
      return message ? [{ mailbox, message }] : []
    })
    .at(0)
}

export default appointment
