import { ZaraCorpusSweep } from '#main/ai/search/corpus-sweep.ts'
import { ZaraSearchJudge } from '#main/ai/search/judge.ts'
import { SendCheckService } from '#main/ai/send-check/service.ts'
import type { Core } from './core.ts'

/** What the assistant does with mail. */
export const createAi = ({ auth, environment }: Core) => {
  const zaraSearchJudge = new ZaraSearchJudge({ auth, environment })
  const zaraCorpusSweep = new ZaraCorpusSweep({ auth, environment })
  const sendCheck = new SendCheckService({ auth, environment })
  return {
    services: { zaraSearchJudge, zaraCorpusSweep, sendCheck },
    signOut: [
      { name: 'search judge', run: () => zaraSearchJudge.clearCache() },
      { name: 'corpus sweep', run: () => zaraCorpusSweep.clearCache() },
    ],
  }
}
