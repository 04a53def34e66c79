// Simulates a person who gives the agent work and uses its results, until the application is killed.

import { setTimeout as pause } from 'node:timers/promises'
import { projectFiles } from '#local-backend/agent/project-files.ts'
import type { Scene } from '#local-backend/agent/scene.ts'
import { type ScriptedAgent, scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { type SuggestedTodos, suggestedTodos } from '#local-backend/agent/todos/todos.ts'
import { accountEmailFromAccountId } from '#shared/mail/account-ids.ts'
import type { SeededRandom } from '#tests/support/seeded-random.ts'
import type { World } from '../../world.ts'
import { ask } from '../ask.ts'
import { createSubject, type Desk } from '../desks.ts'
import { type Answer, afterChange, certainly } from '../possible.ts'
import { Assignments, type Talk, type TalkState } from './assignments.ts'
import { talkToAgent } from './talk-to-agent.ts'

/**
 * The agent and the to-dos are the stores of the local backend, which the checks read directly.
 * The assignments are what the application has claimed. Actions go through the window and write
 * only to the assignments, so the two can be compared.
 */
export type Instructor = Readonly<{
  world: World
  random: SeededRandom
  desks: readonly Desk[]
  assignments: Assignments
  agent: ScriptedAgent
  todos: SuggestedTodos
}>

export const NOTES = 'notes.txt'
/**
 * Each entry must remain a single message of the assistant, because the check multiplies the
 * arrived prompts by the length of this list.
 */
export const ANSWERS = ['I begin.', 'I am halfway.', 'It is done.'] as const
const FIRST_NOTES = 'As the agent wrote it'
const TODOS = 12
const MAX_PAUSE_MS = 150
/**
 * From this number of conversations on, as many are deleted as started, because the application lists only
 * 200.
 */
const MANY_TALKS = 50
const RECIPIENT = 'Ada <ada@outside.example>'

export const openInstructor = (world: World, desks: readonly Desk[], random: SeededRandom): Instructor => {
  const { store } = world.app.backend
  const [agent, todos] = [store.of(scriptedAgent), store.of(suggestedTodos)]
  // The scene is defined further down, which works because this function is only called after the
  // module has been evaluated.
  agent.scenes.push(errand)
  const assignments = new Assignments()
  for (let count = 0; count < TODOS; count++) {
    // The text also serves as the id, so the server's to-do and its entry in the record share one
    // key.
    const text = createSubject('to-do')
    const date = new Date().toISOString()
    const dates = { first_seen_at: date, updated_at: date }
    todos.put({
      id: text,
      kind: 'mail',
      category: 'needs_you',
      text,
      status: 'active',
      ...dates,
      metadata: {},
    })
    assignments.todos.set(text, certainly({ status: 'active' }))
  }
  return { world, random, desks, assignments, agent, todos }
}

/**
 * A task for the agent with steps so slow that each can be interrupted. It continues when nobody is
 * connected.
 */
const errand: Scene = {
  name: 'Soak errand',
  async play(agent) {
    // Only the first prompt of a conversation writes the file. A later one would otherwise
    // overwrite what the user has saved, and the check would report the notes as wrong.
    const isFirst = !agent.store.of(projectFiles).find(agent.projectId, NOTES)
    if (isFirst) agent.save([{ path: NOTES, content: FIRST_NOTES }])
    for (const answer of ANSWERS) {
      await agent.say(answer)
      // With three answers, a turn takes at least 3 * 150 = 450 ms, which leaves time for a kill
      // in the middle.
      await pause(MAX_PAUSE_MS)
    }
  },
}

/**
 * Repeated entries are weights. Of ten entries, going on, editing and sending have two each, so
 * each of these has a chance of 2 in 10, the others 1 in 10. One call performs one action.
 */
export const instructAgent = async (instructor: Instructor): Promise<void> => {
  const work = [
    beginTalk,
    goOn,
    goOn,
    rename,
    editNotes,
    editNotes,
    deleteTalk,
    sendLetter,
    sendLetter,
    finishTodo,
  ]
  await instructor.random.pick(work)(instructor)
}

const beginTalk = async ({ world, assignments }: Instructor): Promise<void> => {
  const prompt = createSubject('errand')
  const { projectId, isConfirmed } = await talkToAgent(world, { prompt })
  // Without a confirmation the prompt is kept apart even if the id is known, and the check then
  // only demands that it arrived at most once over all conversations.
  if (!projectId || !isConfirmed) return void assignments.lostPrompts.push(prompt)
  // Expects the backend to name the conversation after its first prompt and the scene to have
  // written the first notes. The check waits for the scene to end before it compares them.
  const possible = certainly({ isThere: true, name: prompt, notes: FIRST_NOTES })
  assignments.talks.push({ projectId, prompts: new Map([[prompt, isConfirmed]]), possible })
}

const chooseTalk = ({ assignments, random }: Instructor): Talk | undefined => {
  // Leaves out conversations that are deleted or may be. A change to one of those could be refused
  // for a good reason, and its outcome would say nothing.
  const open = assignments.talks.filter(({ possible }) => !possible.isThere.has(false))
  return open.length > 0 ? random.pick(open) : undefined
}

const change = (talk: Talk, becomes: Partial<TalkState>, answer: Answer): void => {
  talk.possible = afterChange(talk.possible, becomes, answer)
}

const goOn = async (instructor: Instructor): Promise<void> => {
  const talk = chooseTalk(instructor)
  // Early in a run there may be no conversation to continue, so the action starts one instead of
  // doing nothing.
  if (!talk) return beginTalk(instructor)
  const prompt = createSubject('errand')
  const { projectId } = talk
  const { isConfirmed } = await talkToAgent(instructor.world, { prompt, projectId })
  // Unlike a lost first prompt, this one belongs to a known conversation, so it is recorded there
  // even when unconfirmed. The false tells the check that 0 arrivals are right too.
  talk.prompts.set(prompt, isConfirmed)
}

const rename = async (instructor: Instructor): Promise<void> => {
  const talk = chooseTalk(instructor)
  if (!talk) return
  const name = createSubject('name')
  const { answer } = await ask(
    instructor.world.call('nativeAgent', 'recentsRename', { id: talk.projectId, name }),
  )
  change(talk, { name }, answer)
}

const editNotes = async (instructor: Instructor): Promise<void> => {
  const talk = chooseTalk(instructor)
  if (!talk) return
  // The random number makes two edits of the same file differ in nearly all cases, so an old text
  // can be told from the last one.
  const notes = `As the user has it ${instructor.random.below(10_000)}`
  const file = { projectId: talk.projectId, path: NOTES, content: notes }
  const { answer } = await ask(instructor.world.call('nativeAgent', 'projectFileSave', file))
  change(talk, { notes }, answer)
}

const deleteTalk = async (instructor: Instructor): Promise<void> => {
  const { random, assignments } = instructor
  // The list of talks also keeps the deleted ones, so the limit counts all that were ever
  // recorded. Up to 50, about every second call deletes nothing.
  const talk =
    random.chance(0.5) || assignments.talks.length > MANY_TALKS ? chooseTalk(instructor) : undefined
  if (!talk) return
  const { answer } = await ask(instructor.world.call('nativeAgent', 'recentsDelete', { id: talk.projectId }))
  change(talk, { isThere: false }, answer)
}

/** Sends a draft of the agent from its card. Half of these drafts are saved in the mailbox first. */
const sendLetter = async ({ world, random, desks, assignments }: Instructor): Promise<void> => {
  const desk = random.pick(desks)
  const subject = createSubject(`letter at ${desk.name}`)
  const { accountId } = desk
  const email = accountEmailFromAccountId(accountId)
  const letter = {
    accountId,
    email,
    to: [RECIPIENT],
    subject,
    body: '<p>Hello</p>',
    contentType: 'html',
  } as const
  const save = () => ask(world.call('nativeAgent', 'vedovudDraftUpsert', { ...letter, fileKey: subject }))
  const firstSave = random.chance() ? await save() : null
  // The card only sends after a save has succeeded.
  const saved = firstSave?.answer === 'cut off' ? await save() : firstSave
  // After two saves that were cut off nothing is sent, so no letter is recorded and the check
  // expects none.
  if (saved?.answer === 'cut off') return
  // Without a save both ids are undefined, and the letter is sent straight from the card's
  // content.
  const { draftId, messageId: emailId } = saved?.data ?? {}
  const sent = await ask(world.call('nativeAgent', 'vedovudSend', { ...letter, draftId, emailId }))
  // Recorded even when the sending was cut off, because the letter may have left. The check then
  // still finds a second copy.
  assignments.letters.push({ desk, subject, isSent: sent.answer === 'given' })
}

const finishTodo = async ({ world, random, assignments }: Instructor): Promise<void> => {
  const todoId = random.pick([...assignments.todos.keys()])
  // Half of the picks complete the to-do. Since "active" is among them and any to-do can be
  // picked, finished ones are also reopened.
  const status = random.pick(['completed', 'completed', 'dismissed', 'active'] as const)
  const { answer } = await ask(world.call('nativeAgent', 'homeTodoUpdate', { todoId, status }))
  const possible = assignments.todos.get(todoId)
  if (possible) assignments.todos.set(todoId, afterChange(possible, { status }, answer))
}
