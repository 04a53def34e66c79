import { readQevHeartbeatStats } from '#main/agent/sandbox/frame-counters.ts'
import { QevPrewarmService } from '#main/agent/sandbox/prewarmed-slot.ts'
import { QevSession } from '#main/agent/sandbox/session.ts'
import { NativeAgentService } from '#main/agent/turns/turn-service.ts'
import type { Core } from './core.ts'

export const createAgent = ({ appWindows, auth, config, environment, sendToAllWindows }: Core) => {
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
  })
  appWindows.events.on('mainPageGone', () => nativeAgentService.detachAll())
  const endAll = { name: 'agent', run: () => nativeAgentService.cancelAll() }
  return {
    services: { nativeAgentService },
    gauges: readQevHeartbeatStats,
    signOut: [endAll],
    quit: [endAll],
  }
}
