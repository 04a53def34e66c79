import { createNativeAgentHomeService } from '#main/agent/home/home-service.ts'
import { readQevHeartbeatStats } from '#main/agent/sandbox/frame-counters.ts'
import { QevPrewarmService } from '#main/agent/sandbox/prewarmed-slot.ts'
import { QevSession } from '#main/agent/sandbox/session.ts'
import { NativeAgentService } from '#main/agent/turns/turn-service.ts'
import type { MailServices } from '../bridge/mail/mail-calls.ts'
import type { Core } from './core.ts'

export const createAgent = (
  { appWindows, auth, config, environment, sendToAllWindows }: Core,
  { mailService }: Pick<MailServices, 'mailService'>,
) => {
  const nativeAgentHomeService = createNativeAgentHomeService({
    auth,
    environment,
    userDataPath: environment.userDataPath,
    sendToAllWindows,
    agentRecentsStore: userId =>
      (mailService.currentUserId === userId && mailService.context.storage) || undefined,
  })
  const readClientId = () => config.clientId
  const nativeAgentService = new NativeAgentService({
    auth,
    environment,
    sendToAllWindows,
    prewarm: new QevPrewarmService({ auth, environment, readClientId }),
    createSession(events, dezarudTarget) {
      if (dezarudTarget) throw new Error('Dezarud service is unavailable')
      return new QevSession({ auth, environment, clientId: readClientId(), ...events })
    },
    projectCreated: (projectId, title) => void nativeAgentHomeService.addRecent(projectId, title),
    conversationEnded: (projectId, atMs) => void nativeAgentHomeService.markRecentEnded(projectId, atMs),
    renameProject: (projectId, title) => nativeAgentHomeService.renameRecent(projectId, title),
  })
  appWindows.events.on('mainPageGone', () => nativeAgentService.detachAll())
  const endAll = { name: 'agent', run: () => nativeAgentService.cancelAll() }
  return {
    services: { nativeAgentService, nativeAgentHomeService },
    gauges: readQevHeartbeatStats,
    mailboxOpened: [{ name: 'past conversations', run: () => nativeAgentHomeService.syncRecentsHead() }],
    signOut: [endAll, { name: "agent's home", run: () => nativeAgentHomeService.stop() }],
    quit: [endAll],
  }
}
