/*
 * Runs the agent selection against a simulated main process and real conversations. A reactive
 * view stands in for the agent's column: its key tells the selection that another conversation is
 * on screen, and its project tells whether that one is stored. Conversations take their agent from
 * the selection and report it back when they are resumed. The tests follow the name on screen
 * through reopening, choosing, switching the feature and changing the user.
 */
import { expect, test, vi } from 'vitest'
import { effectScope, nextTick, shallowReactive } from 'vue'
import { callMain, callMainPlain } from '#renderer/core/bridge.ts'
import { useInternalUser } from '#renderer/core/internal-user.ts'
import type { DezarudTarget } from '#shared/types/dezarud.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { openConversations } from '#tests/support/store/open-conversations.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { useAgentConversationSelection } from './conversation-agent.ts'

const STUDIO: DezarudTarget = {
  ownerId: 'ada',
  agentId: 'agent_studio_computer',
  serverId: 'srv_ellison',
  serverSlug: 'ellison-partner',
}
/**
 * All eight fields must be texts, or the stored record is not accepted as an agent.
 */
const STORED = {
  id: 'agent_drawing_desk',
  serverId: 'srv_ellison',
  serverSlug: 'ellison-partner',
  serverName: 'Ellison & Partner',
  displayName: 'Drawing desk',
  description: '',
  runtime: 'cloud',
  status: '',
}

/** Opens a view with its conversation, as the agent's column does. */
const openView = async ({ hasFeature = true, stored }: { hasFeature?: boolean; stored?: string } = {}) => {
  const world = await openConversations()
  world.window.signIn('ada')
  // The record must be stored before the selection starts, which reads it as soon as the session
  // is known.
  if (stored) localStorage.setItem('vedovud:dezarud-selected:ada', stored)
  const user = useInternalUser()
  await waitFor('the user', () => user.dogfoodLoaded)
  user.isDogfood = hasFeature
  const view = shallowReactive({ key: 0, projectId: null as string | null })
  // The project is cleared before the key changes. The selection watches the key synchronously and
  // reads the project at that moment, so the other order would make the new conversation look like
  // a stored one.
  const startNew = () => {
    view.projectId = null
    view.key++
  }
  const scope = effectScope()
  afterUse(() => scope.stop())
  const selection = scope.run(() =>
    useAgentConversationSelection({
      conversationKey: () => view.key,
      projectId: () => view.projectId,
      isFresh: isBound => !isBound && !view.projectId,
      onAgentChanged: isBound => (isBound || view.projectId) && startNew(),
    }),
  )
  if (!selection) throw new Error('The scope has ended')
  await waitFor('the remembered agent', () => selection.preferenceReady.value)
  return {
    ...world,
    view,
    selection,
    user,
    nameShown: () => selection.selectedChatAgent.value?.displayName,
    openConversation: () =>
      world.open({
        // The first message goes to the selected agent, and a resumed conversation reports its own
        // agent to the selection.
        dezarudTarget: () => selection.executionTarget.value,
        onExecutionTarget: target => void selection.restoreExecutionTarget(target),
      }),
  }
}

test.for([
  ['on', true, false, 'Studio computer'],
  ['off', false, false, 'Studio computer'],
  ['on, and a directory that fails', true, true, STUDIO.agentId],
] as const)(
  'a reopened conversation shows its agent: the feature is %s',
  async ([, hasFeature, hasFailingDirectory, name]) => {
    const warnings = vi.spyOn(console, 'warn')
    const { main, open, openConversation, view, selection, nameShown } = await openView({ hasFeature })
    // This conversation gets its agent directly, so the selection has not heard of it before the
    // reopening.
    const first = open({ dezarudTarget: () => STUDIO })
    first.startNew('hello')
    await first.untilIdle()
    first.dispose()

    if (hasFailingDirectory)
      main.intercept('dezarudChatAgents', () => ({ success: false, error: { message: 'away' } }))
    // Holding the directory makes the time visible in which only the id is known.
    const directory = hasFailingDirectory ? null : main.holdNext('dezarudChatAgents')
    view.projectId = first.projectId.value
    view.key++
    // The new key came with a project, so the selection waits for the conversation to report its
    // agent.
    expect(selection.executionTargetPending.value).toBe(true)
    const again = openConversation()
    await again.resumeProject(view.projectId ?? '')
    expect([selection.executionTargetPending.value, nameShown()]).toEqual([false, STUDIO.agentId])
    await directory?.answered
    directory?.release()
    await waitFor('the name', () => nameShown() === name)
    expect(selection.executionTarget.value).toEqual(STUDIO)
    expect(warnings.mock.calls.length).toBe(hasFailingDirectory ? 1 : 0)
  },
)

test.for([
  ['a whole agent', JSON.stringify(STORED), 'Drawing desk'],
  ['none', undefined, undefined],
  ['no JSON', '{', undefined],
  ['a list', JSON.stringify([STORED]), undefined],
  ['a number for a text', JSON.stringify({ ...STORED, status: 1 }), undefined],
  ['a missing text', JSON.stringify({ ...STORED, runtime: undefined }), undefined],
] as const)('what the device remembers is the agent of a new conversation: %s', async ([, stored, name]) => {
  // A broken record gives the default agent, which has no name here. "{" makes the parser throw,
  // and a field set to undefined is dropped from the JSON text, so it is missing when read.
  const { nameShown } = await openView(stored ? { stored } : {})
  expect(nameShown()).toBe(name)
})

test('a chosen agent runs the next conversation, and the previous one keeps its own', async () => {
  const { view, selection, openConversation, nameShown, user } = await openView()
  const answer = await callMain(main => main.nativeAgent?.dezarudChatAgents())
  if (!answer.success) throw new Error('There are no agents')
  const { ownerId, agents } = answer.data
  // Returns the key with the name, because a higher key shows that the choice has started a new
  // conversation.
  const choose = async (id: string | null) => {
    const agent = agents.find(agent => agent.id === id)
    selection.selectChatAgent(agent ? { ownerId, agent } : null)
    await nextTick()
    return [view.key, nameShown()]
  }
  // Nothing was said yet, so this conversation can still use the new agent.
  expect(await choose(STUDIO.agentId)).toEqual([0, 'Studio computer'])
  const conversation = openConversation()
  conversation.startNew('hello')
  await conversation.untilIdle()
  view.projectId = conversation.projectId.value
  expect(selection.executionTarget.value).toEqual(STUDIO)

  // Choosing the same agent again is no change, so the key stays 0. Another agent can't take over
  // a conversation that has begun, so the next choice raises it to 1.
  expect(await choose(STUDIO.agentId)).toEqual([0, 'Studio computer'])
  expect(await choose('agent_drawing_desk')).toEqual([1, 'Drawing desk'])
  // Reopening a conversation selects its agent without remembering it. The next new conversation
  // therefore begins with the drawing desk, the last choice.
  await selection.restoreExecutionTarget(STUDIO)
  view.key++
  expect(nameShown()).toBe('Drawing desk')

  await selection.restoreExecutionTarget(STUDIO)
  // Switching the feature off leaves a conversation that has begun with its agent. Choices are
  // then ignored, so the drawing desk stays remembered and comes back once the feature is on.
  user.isDogfood = false
  await nextTick()
  expect(nameShown()).toBe('Studio computer')
  expect(await choose(null)).toEqual([2, 'Studio computer'])
  view.key++
  await nextTick()
  expect(nameShown()).toBeUndefined()

  user.isDogfood = true
  await waitFor('the remembered agent', () => nameShown() === 'Drawing desk')
  // Null removes the remembered agent. The conversation is still fresh, so the key stays 3.
  expect(await choose(null)).toEqual([3, undefined])
  view.key++
  await nextTick()
  expect(nameShown()).toBeUndefined()
})

test('the next user does not get the agent of the previous one, who finds it again later', async () => {
  const { window, user, nameShown } = await openView({ stored: JSON.stringify(STORED) })
  const shown = [nameShown()]
  for (const userId of ['ben', 'ada']) {
    window.signOut()
    shown.push(nameShown())
    // Gives the watcher of the feature a run between the two users. A flag that went off and on
    // again within one tick would look unchanged to it.
    await nextTick()
    window.signIn(userId)
    Object.assign(user, { isDogfood: true, dogfoodLoaded: true })
    await nextTick()
    // The selection has sent its request earlier, so its answer has arrived by then.
    await callMainPlain(main => main.auth?.getSession())
    shown.push(nameShown())
  }
  // The first name, then two entries for each user: after the sign-out and after the sign-in. The
  // choice is stored under the user's id, so Ben finds nothing and Ada finds hers again.
  expect(shown).toEqual(['Drawing desk', undefined, undefined, undefined, 'Drawing desk'])
})
