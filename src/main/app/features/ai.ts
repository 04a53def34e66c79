import { createEmailBrainApi } from '#main/ai/brain/api.ts'
import { RemoteCardHomeService } from '#main/ai/card-home/service.ts'
import { AIConversationService } from '#main/ai/conversation.ts'
import { MailTranslationService } from '#main/ai/mail-translation.ts'
import { ZaraCorpusSweep } from '#main/ai/search/corpus-sweep.ts'
import { ZaraSearchJudge } from '#main/ai/search/judge.ts'
import { SendCheckService } from '#main/ai/send-check/service.ts'
import { AiDraftWriteService } from '#main/ai/writing/draft-write.ts'
import type { Core } from './core.ts'

/** What the assistant does with mail. */
export const createAi = ({ auth, environment, sendToAllWindows }: Core) => {
  const backend = { auth, environment }
  const mailTranslation = new MailTranslationService(
    event => sendToAllWindows('mail', 'onTranslateEvent', event),
    backend,
  )
  const aiConversation = new AIConversationService(event => sendToAllWindows('ai', 'onEvent', event), backend)
  const aiDraftWrite = new AiDraftWriteService(
    event => sendToAllWindows('aiDraftWrite', 'onEvent', event),
    backend,
  )
  const zaraSearchJudge = new ZaraSearchJudge({ auth, environment })
  const zaraCorpusSweep = new ZaraCorpusSweep({ auth, environment })
  const cardHome = new RemoteCardHomeService(backend)
  const emailBrainApi = createEmailBrainApi(backend)
  const sendCheck = new SendCheckService({ auth, environment })
  return {
    services: {
      mailTranslation,
      aiConversation,
      aiDraftWrite,
      zaraSearchJudge,
      zaraCorpusSweep,
      sendCheck,
      emailBrainApi,
      cardHome,
    },
    signOut: [
      { name: 'translations', run: () => mailTranslation.cancelAll() },
      { name: 'assistant conversations', run: () => aiConversation.cancelAll() },
      { name: 'writing assistant', run: () => aiDraftWrite.cancelAll() },
      { name: 'search judge', run: () => zaraSearchJudge.clearCache() },
      { name: 'corpus sweep', run: () => zaraCorpusSweep.clearCache() },
    ],
  }
}
