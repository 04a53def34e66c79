// The part of `npm start` that needs the project's own Node: starts the servers and the application, and
// signs in.

import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { Page } from 'playwright'
import { describeModelUse, readChosenModel } from '#local-backend/ai/chosen-model.ts'
import { FIRST_LOOK_MS, startCampaigns } from '#local-backend/campaigns/campaigns.ts'
import { DEFAULT_PORT } from '#local-backend/http/ports.ts'
import { allAccounts } from '#local-backend/mail/accounts.ts'
import { openPasswordKey } from '#local-backend/mail/imap/password-key.ts'
import { explainFailedStart } from '#local-backend/start-failures.ts'
import { dataFolderOf } from '#local-backend/store/storage.ts'
import type { UserStore } from '#local-backend/store/user-store.ts'
import { trustSystemAuthorities } from '#platform/network/certificates.ts'
import { claimInstance, handOverToRunning, type InstanceError } from '#platform/process/single-instance.ts'
import { messageOf } from '#shared/outside-values.ts'
import { freePort } from '#tests/support/free-port.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import {
  type Application,
  headlessVariables,
  launchApplication,
  withMainWindow,
} from '../sample/application.ts'
import { takeAgentPictures, takeMailPictures } from '../sample/pictures.ts'
import { countSyncedMail, emptyFolder, findFolders, forgetUser } from '../sample/profiles.ts'
import { startSampleServers } from '../sample/servers.ts'
import { prepareSignIn } from '../sample/sign-in.ts'
import { readStartOptions, type StartOptions } from '../sample/start-options.ts'

/**
 * Applies to the start of the application and again to the syncing of its mail, so a run without a
 * display can wait for both in turn.
 */
const START_LIMIT_MS = 60_000

/**
 * Handling the signals keeps them from ending the process at once. They only abort this
 * controller, so that `openSample` can still leave its scope and dispose of the application and
 * the servers.
 */
const interruption = new AbortController()
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => interruption.abort())

/**
 * Hands over to a running application or brings up a new one, and returns when that has ended or
 * its work is done. `await using` disposes in reverse order: first the application, then the
 * servers that it uses.
 */
const openSample = async (options: StartOptions): Promise<void> => {
  const { isSignInManual, isHeadless, applicationArguments } = options
  const { usualProfile, sampleFolder } = findFolders()
  const taskFolder = join(sampleFolder, isSignInManual ? 'sign-in' : 'inbox')
  const runFolder = join(taskFolder, 'run')
  const profile = isSignInManual ? usualProfile : join(runFolder, 'profile')

  // The task is claimed only if no running application has taken over. Both must come before the
  // run folder is emptied, because another run may be using it.
  const isRunning =
    (await handOverToRunning({ userDataFolder: profile, arguments: applicationArguments })) ||
    !(await claimTask(taskFolder))
  if (isRunning) return console.log('Vedovud is already running. Its window comes to the front.')

  console.log('Building Vedovud and starting a local server with sample mail …')
  emptyFolder(runFolder)
  await buildUi()
  await using servers = await startServers(options)
  const { store } = servers.backend
  // Without a display, nobody could close the dialog of a campaign.
  if (!isHeadless) startCampaigns(store, FIRST_LOOK_MS)
  if (isSignInManual) forgetUser(profile, store.user.id)

  const automatic = isSignInManual ? undefined : prepareSignIn(runFolder, profile)
  // The application learns this port only if the task itself has to reach the window, to sign in
  // or to take pictures.
  const debugPort = await freePort()
  const bootMarker = join(runFolder, 'boot.json')
  // Spreading `undefined` or `false` adds nothing, so each group drops out when its condition
  // fails. If groups share a name, the later one wins.
  const variables = {
    ...servers.variables,
    ...automatic?.variables,
    ...(isHeadless && headlessVariables(runFolder)),
    ...((isHeadless || automatic) && { VEDOVUD_DEBUG_PORT: String(debugPort) }),
    VEDOVUD_BOOT_MARKER: bootMarker,
  }
  // Starting the servers does not watch the signal. An interruption during that time takes effect
  // here, before an application is launched.
  interruption.signal.throwIfAborted()
  const { isVerbose } = options
  await using application = launchApplication({
    profile,
    variables,
    arguments: applicationArguments,
    isVerbose,
  })
  interruption.signal.addEventListener('abort', application.quit)
  const log = join(profile, 'logs/app.log')

  // Follows the application from its start to its end. Signing in has to wait for the boot marker,
  // and the pictures need a signed-in window.
  const attend = async () => {
    await waitFor('the application to start', () => existsSync(bootMarker), START_LIMIT_MS)
    if (automatic)
      await withMainWindow(debugPort, async page => {
        await automatic.signIn(page, store.user.name)
        if (isHeadless) await showWithoutDisplay(page, profile, store)
      })
    // Returning settles the race below, so `openSample` ends and the application is closed with
    // it.
    if (!options.staysUp) return console.log(`The log is in ${log}`)

    servers.startNewMail()
    console.log(
      automatic
        ? 'Vedovud is open with sample mail from a local server.'
        : `Vedovud is open. Sign in there: as ${store.user.name} you get sample mail from a local server.`,
    )
    if (isHeadless) console.log(`Its debugging port is http://127.0.0.1:${debugPort}`)
    console.log(`The log is in ${log}\nCtrl+C ends it.`)
    await watchEnd(application)
  }
  // If the application ends early, `watchEnd` settles first and the task does not sit out the time
  // limits in `attend`.
  await Promise.race([attend(), watchEnd(application)])
}

/**
 * Makes sure that the task runs only once. It has its own lock, because its application starts some seconds
 * later.
 */
const claimTask = (userDataFolder: string) =>
  claimInstance({ userDataFolder, arguments: [], onLaterStart: () => undefined }).catch(
    ({ reason, cause }: InstanceError) => {
      throw new Error(
        reason === 'noAnswer'
          ? 'Another `npm start` runs already, but does not answer. End it first.'
          : `The sample cannot write to ${userDataFolder}: ${messageOf(cause)}`,
      )
    },
  )

const buildUi = async (): Promise<void> => {
  const { signal } = interruption
  // An interruption kills the build too. The error that follows is wrapped like any other, but the
  // end of the file does not print it.
  await promisify(execFile)(process.execPath, [join(import.meta.dirname, 'build.mjs')], { signal }).catch(
    error => {
      throw new Error(`${messageOf(error)}\nThe UI could not be built. The output above says why.`)
    },
  )
}

/**
 * Starts the servers. "Your own mail" is only opened for a manual sign-in, because nobody else can choose it.
 */
const startServers = ({ isSignInManual, inboxSize }: StartOptions) => {
  // A port from the environment wins in both modes. Otherwise only a manual sign-in uses the fixed
  // port; 0 conventionally asks the system for any free one.
  const port = Number(process.env.VEDOVUD_PLATFORM_PORT ?? (isSignInManual ? DEFAULT_PORT : 0))
  const ownMail = isSignInManual && { dataFolder: dataFolderOf(process.env), openPasswordKey }
  // The local backend tries the logins of real mailboxes in this process.
  if (isSignInManual) trustSystemAuthorities()
  const model = readChosenModel(process.env)
  if (model) console.log(describeModelUse(model))
  return startSampleServers({ port, inboxSize, model, ...ownMail }).catch(error => {
    throw new Error(explainFailedStart(error, port))
  })
}

const showWithoutDisplay = async (page: Page, profile: string, store: UserStore): Promise<void> => {
  // Counts anew at each call, because the application goes on syncing while this process waits and
  // takes pictures.
  const countMail = () => countSyncedMail(profile, store.user.id)
  await waitFor(
    'every mailbox to sync',
    () => countMail().mailboxes === allAccounts(store).length,
    START_LIMIT_MS,
  )
  const mail = await takeMailPictures(page)
  const agent = await takeAgentPictures(page)
  // With `--keep` the application continues to run, and should show the inbox.
  await page.getByRole('button', { name: 'Mail', exact: true }).click()
  const pictures = [...Object.values(mail), ...Object.values(agent)]
  const { messages, mailboxes } = countMail()
  console.log(
    `There is no display, so Vedovud runs without a window. It has synced ${messages} messages of ${mailboxes} sample mailboxes.`,
  )
  // The heading is the first item of the joined list, so every picture gets its own line, indented
  // by two spaces.
  console.log(['This is how it looks:', ...pictures].join('\n  '))
}

/**
 * Returns quietly for code 0 and throws for any other. It can be called more than once, because
 * each call awaits the same promise.
 */
const watchEnd = async ({ exitCode, lastOutput }: Application): Promise<void> => {
  const code = await exitCode
  if (code !== 0)
    throw new Error(`${lastOutput()}\nVedovud has ended with code ${code}. Its last output is above.`)
}

try {
  // The options are read inside the `try`, so that a mistake in them is printed as a plain message
  // and sets the exit code.
  await openSample(readStartOptions(process.argv.slice(2), process.env))
} catch (error) {
  // After an interruption, errors are expected results of it, such as the stopped build. They are
  // not printed, and the exit code stays unset.
  if (!interruption.signal.aborted) {
    console.error(`\n${messageOf(error)}`)
    process.exitCode = 1
  }
}
// If the application has ended early, waits for its window would keep this process running until they time
// out.
process.exit()
