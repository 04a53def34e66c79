import type { SampleOptions } from '#local-backend/sample/sample-data.ts'
import { type LocalBackend, startLocalBackend } from '#local-backend/server.ts'
import { afterUse } from './after-use.ts'

/** Starts a local backend on free ports, with sample data, a log of requests, and planned faults. */
export const startBackend = async (sample?: SampleOptions): Promise<LocalBackend> => {
  const backend = await startLocalBackend({ port: 0, sample, keepsLog: true, isLoopbackOnly: true })
  afterUse(backend.close)
  return backend
}
