// Creates the services for conversations with the agent and for its home page.

import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { createNativeAgentConnectorsService } from '#main/agent/connectors.ts'
import { installAgentFileProxyHandler } from '#main/agent/files/file-scheme.ts'
import { createNativeAgentHomeService, type NativeAgentHomeService } from '#main/agent/home/home-service.ts'
import { readQevHeartbeatStats } from '#main/agent/sandbox/frame-counters.ts'
import { QevPrewarmService } from '#main/agent/sandbox/prewarmed-slot.ts'
import { QevSession } from '#main/agent/sandbox/session.ts'
import { NativeAgentService } from '#main/agent/turns/turn-service.ts'
import { UndeliveredMessagesFile } from '#main/agent/turns/undelivered-messages.ts'
import { createDezarudService } from '#main/agent/workspace/dezarud-service.ts'
import { DezarudMailSession } from '#main/agent/workspace/mail-session.ts'
import { taggedLog } from '#main/foundation/tagged-log.ts'
import type { Power } from '#platform/system/power.ts'
import { normalizeDezarudTarget } from '#shared/agent/dezarud-target.ts'
import type { CalendarServices } from '../bridge/calendar/calendar-handlers.ts'
import type { MailServices } from '../bridge/mail/mail-calls.ts'
import type { Core } from './core.ts'

const log = taggedLog('[AgentHome]')

/**
 * The home service comes first because the later parts report into it: the mail service about
 * moved messages and refused changes, the turn service about projects. At sign-out the turns are
 * listed before the home service, as a conversation that ends still updates the recents there.
 */
export const createAgent = (
  { appWindows, auth, config, environment, sendToAllWindows, userInfo }: Core,
  {
    mailService,
    calendarService,
  }: Pick<MailServices, 'mailService'> & Pick<CalendarServices, 'calendarService'>,
  power: Pick<Power, 'on'>,
) => {
  const nativeAgentHomeService = createNativeAgentHomeService({
    auth,
    environment,
    userDataPath: environment.userDataPath,
    sendToAllWindows,
    calendarActions: { calendarService, userInfo },
    // Hands out the mail storage only while the open mailbox belongs to the user who is asked for,
    // so that one user's recents do not end up in another's database. With a different user or
    // without storage the result is `undefined`, never `false` or `null`.
    agentRecentsStore: userId =>
      (mailService.currentUserId === userId && mailService.context.storage) || undefined,
  })
  followAttention(nativeAgentHomeService, appWindows, power)
  // A moved IMAP message gets a new UID in its target folder, so entries that refer to the old
  // place have to be rekeyed. The mail service does not wait for this or for the reopening of a
  // to-do below.
  mailService.setOnImapMessagesMoved(moves => void nativeAgentHomeService.rekeyMovedImapMessages(moves))
  mailService.setOnTodoChangeRefused((...change) => void nativeAgentHomeService.reopenTodo(...change))
  const dezarudService = createDezarudService({
    auth,
    environment,
    userDataPath: environment.userDataPath,
  })
  // A function and not a value, so that each new session reads the client id that the
  // configuration holds at that moment.
  const readClientId = () => config.clientId
  const nativeAgentService = new NativeAgentService({
    auth,
    environment,
    sendToAllWindows,
    prewarm: new QevPrewarmService({ auth, environment, readClientId }),
    // The target decides the kind of session. Without one, the turn runs in a `QevSession` with
    // the current client id; with one, the target is normalised first and the session goes through
    // `dezarudService`. Both get the same `events`, so the turn service can treat them alike. They
    // are spread last and would win over an option of the same name.
    createSession(events, dezarudTarget) {
      if (!dezarudTarget) return new QevSession({ auth, environment, clientId: readClientId(), ...events })
      const target = normalizeDezarudTarget(dezarudTarget)
      return new DezarudMailSession({ dezarudService, target, ...events })
    },
    undeliveredMessages: new UndeliveredMessagesFile(environment.userDataPath),
    // These callbacks keep the list of recents in step with the conversations. Creation and end
    // are reported without waiting, while a rename returns the result of the home service to the
    // caller.
    projectCreated: (projectId, title) => void nativeAgentHomeService.addRecent(projectId, title),
    conversationEnded: (projectId, atMs) => void nativeAgentHomeService.markRecentEnded(projectId, atMs),
    renameProject: (projectId, title) => nativeAgentHomeService.renameRecent(projectId, title),
  })
  // Losing the page only detaches the conversations. `cancelAll` is kept for sign-out and quit, so
  // the two cases must not be merged.
  appWindows.events.on('mainPageGone', () => nativeAgentService.detachAll())
  // A failure is normal without a network or without an agent.
  const syncRecents = () =>
    nativeAgentHomeService
      .syncRecentsHead()
      .catch((error: unknown) => log.info('Past conversations not read', { err: error }))
  // The windows are told before the server is asked, so that they can list what the opened mailbox
  // already stores even when the network is slow. `syncRecents` catches its own failure, so being
  // offline does not make this step fail.
  const readRecents = () => {
    // A window that has asked before the mailbox was open has got an empty list.
    sendToAllWindows('nativeAgent', 'onRecentsUpdated', undefined)
    return syncRecents()
  }
  // The list is stored with the mail, which the user may have cleared.
  appWindows.events.on('accountsChanged', () => void syncRecents())
  // One step shared by sign-out and quit. In both lists it stands first, ahead of the services
  // that a running turn may still use.
  const endAll = { name: 'agent', run: () => nativeAgentService.cancelAll() }
  return {
    services: {
      nativeAgentService,
      nativeAgentHomeService,
      dezarudService,
      nativeAgentConnectorsService: createNativeAgentConnectorsService({ auth, environment }),
    },
    schemes: installAgentFileProxyHandler({
      auth,
      environment,
      loadsRemotePictures: config.getAutoLoadRemoteImages,
    }),
    gauges: readQevHeartbeatStats,
    mailboxOpened: [{ name: 'past conversations', run: readRecents }],
    // Nothing here is awaited, so the caller continues while the turn service is still starting.
    // The old folder is removed on each start for a user; `force` makes a folder that is already
    // gone count as success.
    startForUser(userId: string): void {
      void nativeAgentService.startForUser(userId)
      nativeAgentHomeService.startForUser(userId)
      dezarudService.startForUser(userId)
      // Deletes what earlier versions have stored of unsent texts, because nothing else would.
      rm(join(environment.userDataPath, 'agent-unsent'), { recursive: true, force: true }).catch(
        (error: unknown) => log.warn('Unsent words not deleted', { err: error }),
      )
    },
    signOut: [
      endAll,
      { name: "agent's home", run: () => nativeAgentHomeService.stop() },
      { name: 'team chat', run: () => dezarudService.stop() },
    ],
    quit: [endAll],
  }
}

/** Requests to-dos from the server only while somebody can see them. */
const followAttention = (
  home: NativeAgentHomeService,
  { events }: Core['appWindows'],
  power: Pick<Power, 'on'>,
): void => {
  // The listeners are attached to each main window as it opens, since a new window brings its own
  // events. Focus and minimising feed the same visibility value along with the reason: losing
  // focus reports `false` with 'blur', and restoring the window reports `true` with 'restore'.
  events.on('mainOpened', window => {
    window.on('focusChanged', isFocused => home.setWindowVisible(isFocused, isFocused ? 'focus' : 'blur'))
    // Hiding the window counts as minimising it.
    window.on('minimizeChanged', isMinimized =>
      home.setWindowVisible(!isMinimized, isMinimized ? 'minimize' : 'restore'),
    )
  })
  events.on('mainShown', () => home.setWindowVisible(true, 'show'))
  // The page cannot report any more that it has stopped showing the to-dos.
  events.on('mainPageGone', () => home.closeTodos())
  // Suspend and lock are reported under separate names, so that one cannot undo the other. If a
  // locked computer sleeps and wakes, 'suspend' becomes active again while 'lock' stays inactive
  // until the unlock event.
  power.on('suspend', () => home.setSystemActive('suspend', false))
  power.on('resume', () => home.setSystemActive('suspend', true))
  power.on('lock', () => home.setSystemActive('lock', false))
  power.on('unlock', () => home.setSystemActive('lock', true))
}
