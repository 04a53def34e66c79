/*
 * Measures and clears the local mail cache for the windows, where a failed clearing is logged and
 * answered with false, while an error during measuring goes on to the caller.
 */
import { getLogger } from '#main/foundation/logger.ts'
import { walkDirSize } from '#main/mail/mailbox/local-cache.ts'
import type { MailService } from '#main/mail/mailbox/mail-service.ts'
import type { HandlersOf } from '../../registrar.ts'

export type CacheServices = Readonly<{ mailService: Pick<MailService, 'getCacheDir' | 'clearLocalCache'> }>

export const cacheHandlers = ({ mailService }: CacheServices) =>
  ({
    getLocalSize: async () => {
      const folder = mailService.getCacheDir()
      // Without a cache folder the size is 0 and no directory is walked.
      return folder === null ? 0 : walkDirSize(folder)
    },
    clearLocal: () =>
      mailService.clearLocalCache().then(
        () => true,
        error => {
          getLogger('main').error('[Bridge] cache:clearLocal failed', error)
          return false
        },
      ),
  }) satisfies HandlersOf<'cache'>
