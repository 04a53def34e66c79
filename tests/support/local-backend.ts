import type { SampleOptions } from '#local-backend/sample/sample-data.ts'
import { type PlatformServer, startPlatformServer } from '#local-backend/server.ts'
import { afterUse } from './after-use.ts'

/** A web platform of the test's own on free ports, with sample data, a request log and faults to plan. */
export const startPlatform = async (sample?: SampleOptions): Promise<PlatformServer> => {
  const platform = await startPlatformServer(0, sample)
  afterUse(platform.close)
  return platform
}
