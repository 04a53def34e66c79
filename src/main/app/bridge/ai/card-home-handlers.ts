/*
 * Passes the window's requests for the day's cards to the card service. They go through
 * `answerCards`, which hands the work a check for required fields, logs a warning under the
 * channel's name when something throws, and throws again so that `answer` builds the failed
 * answer.
 */
import type { RemoteCardHomeService } from '#main/ai/card-home/service.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { channelOf } from '#shared/bridge/table.ts'
import { filledText, recordOf } from '#shared/read-fields.ts'
import { answer } from '../envelope.ts'
import type { HandlersOf } from '../registrar.ts'

export type CardHomeServices = Readonly<{ cardHome: RemoteCardHomeService }>

export const cardHomeHandlers = ({ cardHome }: CardHomeServices) =>
  ({
    getSummary: () => answerCards('getSummary', () => cardHome.getSummary()),
    complete: (_window, request) =>
      answerCards('complete', requireFields => {
        requireFields(request, ['cardId', 'action', 'sectionId'])
        return cardHome.complete(request)
      }),
    aiGenerate: (_window, request) =>
      answerCards('aiGenerate', requireFields => {
        requireFields(request, ['cardId', 'choiceId', 'accountId', 'accountEmail'])
        return cardHome.aiGenerate(request)
      }),
  }) satisfies HandlersOf<'vivazaviz'>

type RequireFields = (request: unknown, names: readonly string[]) => void

/**
 * The check is handed to the work because its message needs the channel. It lists the required
 * names together, not just the missing one: "vivazavizComplete: cardId / action / sectionId
 * required".
 */
const answerCards = <Result>(operation: string, work: (requireFields: RequireFields) => Promise<Result>) =>
  answer(async () => {
    const channel = channelOf('vivazaviz', operation)
    try {
      // Without this `await`, a rejected promise would leave the `try` block and no warning would
      // be logged.
      return await work((request, names) => {
        const isComplete = names.every(name => filledText(recordOf(request)[name]))
        if (!isComplete) throw new Error(`${channel}: ${names.join(' / ')} required`)
      })
    } catch (error) {
      getLogger('main').warn(`[Bridge] ${channel} failed`)
      throw error
    }
  })
