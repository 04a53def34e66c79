/*
 * Checks what a window sends for tidying up a folder and hands it to the tidy service: counts
 * first, then a plan for one scope, then the plan applied or undone by its id. Counting, applying
 * and undoing are answered through answerMailCalls. Planning is wrapped by hand, because a
 * cancelled plan has to reach the window as a failure with its own code. Cancelling goes straight
 * to the service.
 */
import { type OneClickTidyService, TidyCancelledError } from '#main/ai/tidy/service.ts'
import { TIDY_SCOPES, type TidySelection } from '#shared/mail/tidy.ts'
import { recordOf } from '#shared/outside-values.ts'
import { filledText, stringsIn, wireList, wordOf } from '#shared/read-fields.ts'
import type { AccountFolder } from '#shared/types/mail-lists.ts'
import { failure, ok } from '../../envelope.ts'
import type { HandlersOf } from '../../registrar.ts'
import { answerMail, answerMailCalls, type MailServices, requireText } from '../mail-calls.ts'

export type TidyServices = Pick<MailServices, 'mailService'> & Readonly<{ tidy: OneClickTidyService }>

export const tidyHandlers = ({ mailService, tidy }: TidyServices) =>
  ({
    ...answerMailCalls(mailService, {
      tidyCounts: (_window, folder) => tidy.counts(parseFolder(folder)),

      tidyApply(_window, request) {
        // A missing request is refused here, so the lines below can read it without a check.
        const planId = requireText(request?.planId)
        const selections = wireList(request.selections).map(parseSelection)
        return tidy.apply({ planId, selections, requestId: filledText(request.requestId) })
      },

      tidyUndo: (_window, planId) => tidy.undo(requireText(planId)),
    }),

    tidyPlan: async (_window, request) => {
      // A cancellation leaves the inner call as null, not as an error, so answerMail sees a normal
      // end. Any other error is thrown on and becomes the failed result.
      const result = await answerMail(mailService, 'tidyPlan', async () => {
        const scope = wordOf(TIDY_SCOPES, request?.scope)
        if (!scope) throw new Error('invalid_args')
        const { newFolderNames, requestId } = request
        const names = stringsIn(newFolderNames)
        const plan = {
          ...parseFolder(request),
          scope,
          newFolderNames: names,
          requestId: requireText(requestId),
        }
        try {
          return await tidy.plan(plan)
        } catch (error) {
          if (error instanceof TidyCancelledError) return null
          throw error
        }
      })
      if (!result.success) return result
      // Null data can only mean a cancelled plan here, since other errors have already returned
      // above.
      return result.data ? ok(result.data) : failure(new TidyCancelledError(), { code: 'cancelled' })
    },

    async tidyCancel(_window, requestId) {
      // The answer is true even without a usable id, so it does not tell whether a plan was
      // stopped.
      if (filledText(requestId)) tidy.cancel(requestId)
      return ok(true)
    },
  }) satisfies Partial<HandlersOf<'mail'>>

const parseFolder = (folder: AccountFolder): AccountFolder => ({
  accountId: requireText(folder?.accountId),
  folderId: requireText(folder.folderId),
})

const parseSelection = (value: unknown): TidySelection => {
  const { folderId, emailIds } = recordOf(value)
  return { folderId: requireText(folderId), emailIds: stringsIn(emailIds) }
}
