import { getLogger } from '#main/foundation/logger.ts'
import { t } from '#main/foundation/translations.ts'
import type { AuthContext } from '../auth-context.ts'
import { outlineOfFailure } from './log-outlines.ts'

/**
 * Asks the user whether to sign in with an account when nothing proves that the link belongs to a sign-in that was
 * started here.
 */
export const askAboutForeignSignIn = async (context: AuthContext, account: string): Promise<boolean> => {
  context.isAskingAboutForeignSignIn = true
  try {
    const { button } = await context.showMessageBox({
      kind: 'question',
      title: t('main.foreignSignIn.title', { account }),
      detail: t('main.foreignSignIn.detail'),
      buttons: [t('main.foreignSignIn.signIn'), t('main.foreignSignIn.cancel')],
      defaultButton: 1,
    })
    return button === 0
  } catch (error) {
    getLogger('main').error('[Auth] The question about a sign-in could not be shown', outlineOfFailure(error))
    return false
  } finally {
    context.isAskingAboutForeignSignIn = false
  }
}
