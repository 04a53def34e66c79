// Compares what the application has confirmed about the agent with the backend, and the device's lists with
// both.

import { isDeepStrictEqual } from 'node:util'
import { projectFiles } from '#local-backend/agent/project-files.ts'
import type { StoredMessage } from '#local-backend/agent/project-records.ts'
import { dataOf } from '#tests/support/data-of.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { certainly, findWrong } from '../possible.ts'
import type { Talk, TalkState } from './assignments.ts'
import { ANSWERS, type Instructor, NOTES } from './instructor.ts'

/**
 * Lives outside the function so that it keeps rising over all checks of a run, also when the
 * application was restarted in between. The first open passes 1, the next 2.
 */
let openGeneration = 0

/** Returns a summary of what was compared, or throws everything that is wrong. */
export const checkAssignments = async (instructor: Instructor): Promise<string> => {
  const { assignments, agent } = instructor
  const { talks, lostPrompts, letters, todos } = assignments
  // Prompts are still being answered when the application is back, and counting answers too early
  // would report faults that are none.
  await waitFor('the agent to end its work', () => talks.every(talk => hasEnded(instructor, talk)))
  const faults = [
    ...talks.flatMap(talk => checkTalk(instructor, talk)),
    ...lostPrompts
      .filter(
        prompt => agent.projects.all().flatMap(({ id }) => findPrompts(instructor, id, prompt)).length > 1,
      )
      .map(prompt => `"${prompt}" has reached the agent twice`),
    ...(await checkLetters(instructor)),
    ...checkTodos(instructor),
  ]
  // Faults of the backend are collected and thrown together. The device's lists are compared only
  // after that, since the backend is their yardstick.
  if (faults.length > 0)
    throw new Error(`Confirmed work of the agent is lost or wrong:\n${faults.join('\n')}`)
  await compareRecents(instructor)
  await compareTodos(instructor)
  return `${talks.length} conversations, ${letters.length} letters and ${todos.size} to-dos are right`
}

/**
 * The quote after the prompt anchors the match at the end of a JSON string. Without it, a prompt
 * ending in 1 would also be found in one ending in 12.
 */
const findPrompts = ({ agent }: Instructor, projectId: string, prompt: string): readonly StoredMessage[] =>
  agent.projects
    .messagesOf(projectId)
    .filter(({ role, content }) => role === 'user' && JSON.stringify(content).includes(`${prompt}"`))

/**
 * Counts arrivals, not remembered prompts: an unconfirmed prompt that never arrived adds 0, one
 * that arrived twice adds 2.
 */
const countPrompts = (instructor: Instructor, { projectId, prompts }: Talk): number =>
  [...prompts.keys()].flatMap(prompt => findPrompts(instructor, projectId, prompt)).length

const countAnswers = ({ agent }: Instructor, { projectId }: Talk): number =>
  agent.projects.messagesOf(projectId).filter(({ role }) => role === 'assistant').length

/**
 * Two arrived prompts need 2 * 3 = 6 answers. The comparison is "at least", so that a seventh
 * answer ends the wait and is reported by checkTalk instead of running into a timeout. Without any
 * messages, 0 >= 0 counts as ended.
 */
const hasEnded = (instructor: Instructor, talk: Talk): boolean =>
  countAnswers(instructor, talk) >= countPrompts(instructor, talk) * ANSWERS.length

/**
 * Besides returning the faults, this replaces what is possible for the conversation with what the
 * backend really has, so a second call judges by the new state.
 */
const checkTalk = (instructor: Instructor, talk: Talk): readonly string[] => {
  const { projectId, prompts, possible } = talk
  const { agent, world } = instructor
  const project = agent.projects.get(projectId)
  const [[firstPrompt] = []] = prompts
  if (!project) {
    // The set holds every value that is still possible. Only a conversation with a requested
    // deletion has false in it, so any other that is missing was lost.
    if (!possible.isThere.has(false)) return [`The conversation "${firstPrompt}" is gone`]
    talk.possible = { ...possible, isThere: new Set([false]) }
    return []
  }
  const notes = world.app.backend.store.of(projectFiles).find(projectId, NOTES)?.content.text ?? ''
  const state: TalkState = { isThere: true, name: project.name, notes }
  const faults = [...findWrong(possible, state)]
  for (const [prompt, isConfirmed] of prompts) {
    const { length } = findPrompts(instructor, projectId, prompt)
    // A confirmed prompt must be there exactly once, an unconfirmed one 0 times or once.
    if (length > 1 || (isConfirmed && length === 0)) faults.push(`"${prompt}" has arrived ${length} times`)
  }
  // The wait in checkAssignments has already ruled out too few answers, so a difference here means
  // too many.
  if (countAnswers(instructor, talk) !== countPrompts(instructor, talk) * ANSWERS.length)
    faults.push('has too many answers')
  // Settles the changes that were cut off. A conversation whose deletion had no effect is
  // certainly there again, which lets chooseTalk pick it in later rounds.
  talk.possible = certainly(state)
  return faults.map(fault => `The conversation "${firstPrompt}": ${fault}`)
}

const checkLetters = async ({ desks, assignments }: Instructor): Promise<readonly string[]> => {
  const faults: string[] = []
  for (const desk of desks) {
    const sent = Map.groupBy(await desk.listSent(), ({ subject }) => subject)
    const filed = await desk.readServer()
    const drafts = new Set(filed.flatMap(({ place, subject }) => (place === 'drafts' ? subject : [])))
    for (const letter of assignments.letters) {
      if (letter.desk !== desk) continue
      const { subject, isSent } = letter
      const { length } = sent.get(subject) ?? []
      // A letter whose sending was cut off may have left or not, so only a second copy is wrong
      // for it.
      if (length > 1 || (isSent && length === 0)) faults.push(`"${subject}" has left ${length} times`)
      if (isSent && drafts.has(subject)) faults.push(`"${subject}" has left, and its draft is still there`)
    }
  }
  return faults
}

const checkTodos = ({ assignments, todos }: Instructor): readonly string[] =>
  [...assignments.todos].flatMap(([id, possible]) => {
    const status = todos.get(id)?.status
    if (!status || status === 'stale') return [`"${id}" is ${status ?? 'gone'}`]
    // The record is narrowed to the real status, while the line below still judges by the old
    // possibilities, which were read before.
    assignments.todos.set(id, certainly({ status }))
    return findWrong(possible, { status }).map(fault => `"${id}": ${fault}`)
  })

const compareRecents = async ({ world, agent, assignments }: Instructor): Promise<void> => {
  // Loads the list to its end, as scrolling does, because changed names only arrive with their page.
  let { serverHasMore } = await dataOf(world.call('nativeAgent', 'recentsSyncHead'))
  while (serverHasMore) ({ serverHasMore } = await dataOf(world.call('nativeAgent', 'recentsSyncMore')))
  const { items } = await dataOf(world.call('nativeAgent', 'recentsListCache', { offset: 0, limit: 200 }))
  for (const { projectId } of assignments.talks) {
    // For a deleted conversation both names are undefined, so the comparison also proves that it
    // is no longer listed. The rest catches a conversation that is listed twice.
    const [listed, ...others] = items.filter(({ id }) => id === projectId).map(({ name }) => name)
    const name = agent.projects.get(projectId)?.name
    if (listed !== name || others.length > 0)
      throw new Error(`The conversation "${name}" is listed as "${[listed, ...others].join('", "')}"`)
  }
}

const compareTodos = async ({ world, todos, assignments }: Instructor): Promise<void> => {
  openGeneration += 1
  await dataOf(world.call('nativeAgent', 'homeTodosOpen', { openGeneration }))
  // A function, so that each attempt of the wait reads the server anew. To-dos that are not in the
  // record are ignored on both sides.
  const readServer = () =>
    todos.list().flatMap(({ id, status }) => (assignments.todos.has(id) ? [`${id} ${status}`] : []))
  await waitFor('the to-dos of the server', async () => {
    const cached = await dataOf(world.call('nativeAgent', 'homeTodosCached'))
    const listed = cached.todos.filter(
      ({ id, status }) => assignments.todos.has(id) && status !== 'dismissed',
    )
    const shown = listed.map(({ id, status }) => `${id} ${status}`)
    return isDeepStrictEqual(shown.toSorted(), readServer().toSorted())
  })
  await dataOf(world.call('nativeAgent', 'homeTodosClose'))
}
