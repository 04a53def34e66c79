/*
 * Builds the assistant's services on the same sign-in and environment and turns their events into
 * pushes to all windows. Events of a conversation take a second path as well, to a mirror that
 * works with the mail service's control plane. Opening a session refreshes the persona, and
 * sign-out stops running work and empties the search caches, so that nothing of one user carries
 * over to the next.
 */
import { AISyncService } from '#main/ai/agent-mail-mirror.ts'
import { createEmailBrainService } from '#main/ai/brain/service.ts'
import { RemoteCardHomeService } from '#main/ai/card-home/service.ts'
import { AIConversationService } from '#main/ai/conversation.ts'
import { MailTranslationService } from '#main/ai/mail-translation.ts'
import { ZaraCorpusSweep } from '#main/ai/search/corpus-sweep.ts'
import { ZaraSearchJudge } from '#main/ai/search/judge.ts'
import { SendCheckService } from '#main/ai/send-check/service.ts'
import { VoiceRealtimeService } from '#main/ai/voice.ts'
import { AiDraftWriteService } from '#main/ai/writing/draft-write.ts'
import { AiShortcutsService } from '#main/ai/writing/shortcuts.ts'
import type { MailServices } from '../bridge/mail/mail-calls.ts'
import type { Core } from './core.ts'

/** Creates the services with which the assistant works on mail. */
export const createAi = (
  { appWindows, auth, config, environment, sendToAllWindows }: Core,
  { mailService }: Pick<MailServices, 'mailService'>,
) => {
  const backend = { auth, environment }
  const mailTranslation = new MailTranslationService(
    event => sendToAllWindows('mail', 'onTranslateEvent', event),
    backend,
  )
  const aiConversation = new AIConversationService(event => sendToAllWindows('ai', 'onEvent', event), backend)
  const mailMirror = new AISyncService({
    control: mailService.controlPlane,
    sendToRenderers: sendToAllWindows,
  })
  // The listener is passed without its object, so `onAIEvent` must not depend on being called as a
  // method. The mirror is not among the returned services; this registration is its link to the
  // conversations.
  aiConversation.addEventListener(mailMirror.onAIEvent)
  const aiDraftWrite = new AiDraftWriteService(
    event => sendToAllWindows('aiDraftWrite', 'onEvent', event),
    backend,
  )
  // Both search services have caches, which the sign-out steps below clear. Otherwise results for
  // one user's mail could be reused for the next.
  const zaraSearchJudge = new ZaraSearchJudge({ auth, environment })
  const zaraCorpusSweep = new ZaraCorpusSweep({ auth, environment })
  const cardHome = new RemoteCardHomeService(backend)
  const emailBrain = createEmailBrainService({ ...backend, userDataPath: environment.userDataPath })
  // This event carries no data to the windows, so they have to ask for the new content themselves.
  // The three events below pass on their state or toast directly.
  emailBrain.events.on('updated', () => sendToAllWindows('emailBrain', 'onUpdated', undefined))
  emailBrain.events.on('refreshState', state => sendToAllWindows('emailBrain', 'onRefreshState', state))
  emailBrain.events.on('rebuildState', state => sendToAllWindows('emailBrain', 'onRebuildState', state))
  emailBrain.events.on('learningToast', toast => sendToAllWindows('emailBrain', 'onLearningToast', toast))
  const sendCheck = new SendCheckService({ auth, environment })
  const voice = new VoiceRealtimeService(event => sendToAllWindows('voice', 'onEvent', event), {
    ...backend,
    // Read when needed, so a client id that changes after start is picked up without a new
    // service.
    readClientId: () => config.clientId,
  })
  // The microphone belonged to that page.
  appWindows.events.on('mainPageGone', () => voice.cancelAll())
  // A service that gains running work or a cache of its own also needs a step in `signOut`,
  // because these lists are the only place here where the services are ended.
  return {
    services: {
      mailTranslation,
      aiConversation,
      aiDraftWrite,
      aiShortcuts: new AiShortcutsService(backend),
      zaraSearchJudge,
      zaraCorpusSweep,
      sendCheck,
      voice,
      emailBrain,
      cardHome,
    },
    open: [{ name: 'persona', run: () => emailBrain.refresh('timer') }],
    signOut: [
      { name: 'persona', run: () => emailBrain.stop() },
      { name: 'translations', run: () => mailTranslation.cancelAll() },
      { name: 'assistant conversations', run: () => aiConversation.cancelAll() },
      { name: 'writing assistant', run: () => aiDraftWrite.cancelAll() },
      { name: 'dictation', run: () => voice.cancelAll() },
      { name: 'search judge', run: () => zaraSearchJudge.clearCache() },
      { name: 'corpus sweep', run: () => zaraCorpusSweep.clearCache() },
    ],
  }
}
