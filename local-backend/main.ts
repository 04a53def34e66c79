import { scriptedAgent } from './agent/scripted-agent.ts'
import { DEFAULT_PORT } from './http/ports.ts'
import { startDelivery } from './mail/sending/delivery.ts'
import { startLocalBackend } from './server.ts'
import { explainFailedStart } from './start-failures.ts'
import { dataFolderOf } from './store/storage.ts'

const port = Number(process.env.VEDOVUD_PLATFORM_PORT ?? DEFAULT_PORT)

try {
  const { origins, store, close } = await startLocalBackend({ port, dataFolder: dataFolderOf(process.env) })
  startDelivery(store)
  store.of(scriptedAgent).conduct.isLifelike = true
  console.log(`Local backend: ${origins.default}, for companies ${origins.enterprise}`)
  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, () => void close())
} catch (error) {
  console.error(explainFailedStart(error, port))
  process.exitCode = 1
}
