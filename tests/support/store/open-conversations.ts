// Opens a window's conversations in Node, with the service that runs them, its socket and the scripted agent.

import { effectScope } from 'vue'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import type { SampleOptions } from '#local-backend/sample/sample-data.ts'
import { createNativeAgentHomeService } from '#main/agent/home/home-service.ts'
import { QevSession } from '#main/agent/sandbox/session.ts'
import { NativeAgentService } from '#main/agent/turns/turn-service.ts'
import { createDezarudService } from '#main/agent/workspace/dezarud-service.ts'
import { DezarudMailSession } from '#main/agent/workspace/mail-session.ts'
import { createEmailBrainService } from '#main/ai/brain/service.ts'
import { agentCleanupHandler } from '#main/app/bridge/agent/cleanup-handler.ts'
import { agentConversationHandlers } from '#main/app/bridge/agent/conversation-handlers.ts'
import { dezarudDirectoryHandlers } from '#main/app/bridge/agent/dezarud-directory-handlers.ts'
import { agentHomeHandlers } from '#main/app/bridge/agent/home-handlers.ts'
import { nativeAgentHandlers } from '#main/app/bridge/agent/native-agent-handlers.ts'
import { agentOpeningHandlers } from '#main/app/bridge/agent/opening-handlers.ts'
import { agentSkillHandlers } from '#main/app/bridge/agent/skill-handlers.ts'
import { agentTodoHandlers } from '#main/app/bridge/agent/todo-handlers.ts'
import { categorySkillHandlers } from '#main/app/bridge/brain/category-skill-handlers.ts'
import { personaHandlers } from '#main/app/bridge/brain/persona-handlers.ts'
import { type Clock, systemClock } from '#main/foundation/clock.ts'
import { type ConversationOptions, useConversation } from '#renderer/agent/session/use-conversation.ts'
import type { SendToAllWindows } from '#shared/bridge/tables.ts'
import type { UserCenterInfo } from '#shared/types/session.ts'
import { afterUse } from '../after-use.ts'
import { openWithoutStream } from '../mailbox/listed-mail.ts'
import { createMailbox, USER } from '../mailbox/open-mailbox.ts'
import { openRelay } from '../relay.ts'
import { temporaryFolder } from '../temporary-folder.ts'
import { waitFor } from '../wait-for.ts'
import { openStores } from './open-stores.ts'

/**
 * Joins the agent's services to a window and opens conversations in it as a view would. A
 * conversation's calls pass through the bridge handlers to the turn service, which runs each one
 * in a session: one for the team's agent if there is a target, or else one that connects through
 * the relay. Events come back by way of `sendToAllWindows`, which pushes them to the window. The
 * services and the window refer to each other, so several callbacks look up their partner only
 * when they are called.
 */
export type OpenConversation = ReturnType<typeof useConversation> &
  Readonly<{
    /** The texts that were returned to the composer. */
    returned: readonly string[]
    /**
     * Waits for `busy` to become false. It does not wait for a turn to start, so call it once the
     * turn is under way.
     */
    untilIdle(): Promise<void>
    /** Returns a line for each message, with its author. Calls and results show as the name of their tool. */
    lines(): readonly string[]
  }>

/** A clock with faster timers, because the snapshots of a team agent are 0.75 seconds apart. */
const FAST_CLOCK: Clock = {
  ...systemClock,
  // Divides each delay by 20, so 750 ms becomes 37.5 ms. The rest of the clock is the system's, so
  // times are not scaled.
  startTimer: (delayMs, fire) => systemClock.startTimer(delayMs / 20, fire),
}

/** Opens the conversations. A lifelike sample also has past ones. */
export const openConversations = async (sample: Pick<SampleOptions, 'isLifelike'> = {}) => {
  const world = await createMailbox({ messagesPerMailbox: 1, ...sample })
  await openWithoutStream(world)
  const relay = await openRelay(world.backend)
  const auth = { ...world.auth, getSession: () => null }
  // What is given `access` reaches the agent through the relay, where a test can act on the
  // connection. Services that are given the world's own environment go past it.
  const access = { auth, environment: { ...world.environment, httpDomain: relay.origin }, clientId: 'client' }
  // `main` is declared further down and read only when something is sent. Nothing may be sent
  // before `openStores` has returned, or the access throws.
  const sendToAllWindows: SendToAllWindows = (_, name, payload) =>
    main.agent.push(name as 'onEvent', payload as never)
  const dezarudService = createDezarudService({
    auth,
    environment: world.environment,
    userDataPath: temporaryFolder(),
  })
  dezarudService.startForUser('ada')
  const nativeAgentService = new NativeAgentService({
    ...access,
    sendToAllWindows,
    prewarm: { arm() {}, claim: async () => undefined, abort() {} },
    // The target decides the kind of session. The fields in `told` come from the turn service and
    // differ for each session, while the rest is shared.
    createSession: (told, target) =>
      target
        ? new DezarudMailSession({ dezarudService, target, clock: FAST_CLOCK, ...told })
        : new QevSession({ ...access, ...told, timings: { reconnectBackoffMs: [1] } }),
    // The home service is created after this one, which is why it is looked up inside the
    // callback. These two callbacks keep its list of recent conversations in step with the turns.
    projectCreated: (projectId, title) => void nativeAgentHomeService.addRecent(projectId, title),
    conversationEnded: (projectId, atMs) => void nativeAgentHomeService.markRecentEnded(projectId, atMs),
  })
  // Ends turns that are still running, so that none outlives its test.
  afterUse(() => nativeAgentService.cancelAll())
  const nativeAgentHomeService = createNativeAgentHomeService({
    auth,
    environment: world.environment,
    userDataPath: temporaryFolder(),
    sendToAllWindows,
    // Looked up at each use, because the mailbox may have no storage at that moment. Null is
    // turned into undefined for the service.
    agentRecentsStore: () => world.mailbox.storage ?? undefined,
  })
  afterUse(nativeAgentHomeService.stop)
  nativeAgentHomeService.startForUser(USER)
  const emailBrain = createEmailBrainService({
    auth,
    environment: world.environment,
    userDataPath: temporaryFolder(),
  })
  afterUse(emailBrain.stop)
  emailBrain.startForUser('ada')
  // Only this one field is set. The cast hides that the others are undefined, so a handler that
  // starts to read another needs it added here.
  const user = { isDogfood: true } as UserCenterInfo
  const unused = async () => undefined
  // The handlers get the same service instances that are returned below, so a test can change
  // something in a service and see the window follow.
  const main = openStores({
    ...world,
    brainHandlers: { ...personaHandlers({ emailBrain }), ...categorySkillHandlers({ emailBrain }) },
    agentHandlers: {
      ...nativeAgentHandlers({ nativeAgentService, nativeAgentHomeService, auth }),
      ...agentOpeningHandlers({
        nativeAgentService,
        dezarudService,
        userInfo: { getUserCenterInfo: async () => user, refresh: async () => user },
        config: { getDogfoodPrefs: () => ({ 'vedovud-dezarud-agent-enabled': true }) },
      }),
      ...dezarudDirectoryHandlers({ dezarudService }),
      ...agentConversationHandlers({
        nativeAgentHomeService,
        mailService: world.service,
        environment: access.environment,
        fileDialogs: { downloadsFolder: temporaryFolder },
        shell: { openAddress: unused, showInFolder: unused },
      }),
      ...agentSkillHandlers({ nativeAgentHomeService, emailBrain }),
      ...agentTodoHandlers({ nativeAgentHomeService }),
      ...agentHomeHandlers({ nativeAgentHomeService, mailService: world.service }),
      ...agentCleanupHandler({ mailService: world.service }),
    },
  })

  // `main` is only the agent's side of the bridge, and `window` is everything that was opened for
  // the window.
  return {
    main: main.agent,
    window: main,
    usageEvents: main.usageEvents,
    backend: world.backend,
    teamChat: dezarudService,
    agent: world.backend.store.of(scriptedAgent),
    /** The connection to the agent. */
    relay,

    /** Opens a conversation as a new view does. */
    open(options: ConversationOptions = {}): OpenConversation {
      // Filled by the default `onUnsent`. A test that passes its own replaces that one, and this
      // list then stays empty.
      const returned: string[] = []
      const scope = effectScope()
      const conversation = scope.run(() =>
        useConversation({ onUnsent: ({ text }) => void returned.push(text), ...options }),
      )
      // `run` returns undefined on a scope that has been stopped, so this check also narrows the
      // type.
      if (!conversation) throw new Error('The scope has ended')
      afterUse(() => {
        // Disposed of before its scope stops, while its effects still work.
        conversation.dispose()
        scope.stop()
      })
      // Comes after the clean-up is registered, so a conversation that has subscribed is sure to
      // be disposed of.
      conversation.subscribe()
      return {
        ...conversation,
        returned,
        untilIdle: async () => void (await waitFor('the turn to end', () => !conversation.busy.value)),
        lines: () =>
          conversation.messages.value.map(({ role, content, toolCalls }) => {
            // Tools come before the text: a message by `assistant` with the text "Done" and a call
            // of `search` gives "assistant: [search] Done".
            const calls = toolCalls.map(({ name }) => `[${name}]`)
            // Drops a blank text, so that a message with calls alone has no space at its end.
            return [`${role}:`, ...calls, content].filter(Boolean).join(' ')
          }),
      }
    },
  }
}
