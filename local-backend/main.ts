import { trustSystemAuthorities } from '#platform/network/certificates.ts'
import { scriptedAgent } from './agent/scripted-agent.ts'
import { describeModelUse, readChosenModel } from './ai/chosen-model.ts'
import { startReminders } from './calendar/reminders.ts'
import { FIRST_LOOK_MS, startCampaigns } from './campaigns/campaigns.ts'
import { DEFAULT_PORT } from './http/ports.ts'
import { openPasswordKey } from './mail/imap/password-key.ts'
import { startDelivery } from './mail/sending/delivery.ts'
import { isOwnBackendRunning } from './running-backend.ts'
import { startLocalBackend } from './server.ts'
import { explainFailedStart, reportFailedStart } from './start-failures.ts'
import { dataFolderOf } from './store/storage.ts'

const port = Number(process.env.VEDOVUD_PLATFORM_PORT ?? DEFAULT_PORT)
/**
 * Whether the launcher of the installed application has started this process. The launcher waits for "ready"
 * or for the reason of a failure, and its backend ends with it.
 */
const hasLauncher = process.connected

// A company's mail server can have a certificate that only this computer trusts.
trustSystemAuthorities()

try {
  const model = readChosenModel(process.env)
  const { origins, store, close } = await startLocalBackend({
    port,
    dataFolder: dataFolderOf(process.env),
    openPasswordKey,
    sample: { isLifelike: true, hasImapMailbox: false },
    model,
  })
  startDelivery(store)
  startReminders(store)
  startCampaigns(store, FIRST_LOOK_MS)
  store.of(scriptedAgent).conduct.isLifelike = true
  console.log(`Local backend: ${origins.default}, for companies ${origins.enterprise}`)
  // The launcher shows only what is written to the error output.
  if (model) console.warn(describeModelUse(model))
  const end = () => void close()
  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, end)
  if (hasLauncher && !process.connected) end()
  else if (hasLauncher) {
    process.once('disconnect', end)
    // An open channel to the launcher would keep this process alive.
    process.channel?.unref()
    process.send?.('ready')
  }
} catch (error) {
  if (!hasLauncher || !(await isOwnBackendRunning(port))) {
    const sentence = explainFailedStart(error, port)
    if (hasLauncher) process.send?.(reportFailedStart(error, port) ?? sentence)
    else console.error(sentence)
    process.exitCode = 1
  }
}
