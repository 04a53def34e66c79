import { startLocalBackend } from './server.ts'
import { UnusableData } from './store/database.ts'
import { dataFolderOf } from './store/storage.ts'

const port = Number(process.env.VEDOVUD_PLATFORM_PORT ?? 4870)

try {
  const { origins, close } = await startLocalBackend({ port, dataFolder: dataFolderOf(process.env) })
  console.log(`Local backend: ${origins.default}, for companies ${origins.enterprise}`)
  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, () => void close())
} catch (error) {
  if (error instanceof UnusableData) console.error(error.message)
  else if (error instanceof Error && 'code' in error && error.code === 'EADDRINUSE')
    console.error(`Port ${port} or ${port + 1} is taken. Set VEDOVUD_PLATFORM_PORT to another one.`)
  else throw error
  process.exitCode = 1
}
