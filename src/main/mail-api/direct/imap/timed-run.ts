// The only way to a pooled connection. Its log line separates three causes of slowness: `wait_ms` is the
// queue, `conn` the login, and the rest of `elapsed_ms` the provider.

import type { ImapFlow } from 'imapflow'
import { getLogger } from '#main/foundation/logger.ts'
import { recordOf } from '#shared/outside-values.ts'
import { shortHash } from '#shared/telemetry/values.ts'
import { classifyImapFailure } from '../classify-failure.ts'
import type { Acquisition, MailConnectionPool } from './connection-pool.ts'
import { assertNotOffline, IMAP_LOG_TAG } from './imap-connect.ts'
import type { RunOperation } from './session-context.ts'

const BACKGROUND_LOG_THRESHOLD_MS = 2000

const log = getLogger('main')

export const createTimedRun =
  (pool: MailConnectionPool<ImapFlow>, accountId: string): RunOperation =>
  async (op, folder, priority, operation, signal) => {
    const startMs = performance.now()
    let slot: Acquisition = { waitMs: -1, fresh: false }
    let outcome = 'ok'
    const runOnline = async (client: ImapFlow) => {
      // Offline mode may have been turned on while the operation waited.
      assertNotOffline()
      try {
        return await operation(client)
      } catch (error) {
        // This session may keep failing on the server as long as it lives, while a new one works.
        if (recordOf(error).serverResponseCode === 'SERVERBUG') client.close()
        throw error
      }
    }
    try {
      assertNotOffline()
      return await pool.run(priority, runOnline, signal, acquisition => {
        slot = acquisition
      })
    } catch (error) {
      outcome = `error code:${classifyImapFailure(error).code}`
      throw error
    } finally {
      const elapsedMs = performance.now() - startMs
      if (priority === 'foreground' || elapsedMs >= BACKGROUND_LOG_THRESHOLD_MS) {
        const { live, capacity, queued } = pool.stats()
        log.info(
          [
            `${IMAP_LOG_TAG} Op complete op:${op} account_id:${shortHash(accountId)} folder:${folder ?? '-'}`,
            `priority:${priority} elapsed_ms:${Math.round(elapsedMs)} wait_ms:${Math.round(slot.waitMs)}`,
            `conn:${slot.fresh ? 'new' : 'reused'} pool_live:${live} pool_cap:${capacity} pool_queued:${queued}`,
            `outcome:${outcome}`,
          ].join(' '),
        )
      }
    }
  }
