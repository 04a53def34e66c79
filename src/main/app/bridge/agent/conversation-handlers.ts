/*
 * Answers the requests of a window about the agent's conversations, their files and their sharing.
 * Values from the window are first read or checked field by field and then handed to the home
 * service as plain arguments. The calls for the list of recents go through a wrapper that waits
 * for the mailbox, and the others start at once. The handlers for agent files are built from the
 * same services and merged in at the end.
 */
import type { NativeAgentHomeService } from '#main/agent/home/home-service.ts'
import { textOf } from '#shared/outside-values.ts'
import { stringsIn, wireNumber } from '#shared/read-fields.ts'
import type { ProjectSharing } from '#shared/types/agent-home.ts'
import { answer } from '../envelope.ts'
import { type MailServices, requireBoolean, requireList, requireText } from '../mail/mail-calls.ts'
import type { HandlersOf } from '../registrar.ts'
import { type AgentFileServices, agentFileHandlers } from './file-handlers.ts'

/**
 * Adds the home service to what the file handlers need, because one object is passed on to them
 * whole.
 */
export type AgentConversationServices = Pick<MailServices, 'mailService'> &
  AgentFileServices &
  Readonly<{
    nativeAgentHomeService: NativeAgentHomeService
  }>

/**
 * The file handlers are spread last, so one of the same name would replace a handler defined here.
 */
export const agentConversationHandlers = (services: AgentConversationServices) => {
  const { nativeAgentHomeService: home, mailService } = services
  /** Waits for the mailbox, because the list is in its database and a window can ask before that is open. */
  const answerRecents = <Result>(work: () => Result) =>
    answer(async () => {
      // If the opening fails, the work is not started and the request fails with that error.
      await mailService.waitForOpening()
      return work()
    })

  return {
    // Every part of the request is optional here, and a missing request is read as undefined
    // fields.
    recentsListCache: (_window, request) =>
      answerRecents(() =>
        home.listCachedRecents(
          wireNumber(request?.offset),
          wireNumber(request?.limit),
          stringsIn(request?.excludeUnreadIds),
        ),
      ),
    recentsSyncHead: () => answerRecents(() => home.syncRecentsHead()),
    recentsSyncMore: () => answerRecents(() => home.syncRecentsMore()),
    recentsRename: (_window, recent) =>
      answerRecents(() => home.renameRecent(textOf(recent?.id), textOf(recent?.name))),
    recentsDelete: (_window, recent) => answerRecents(() => home.deleteRecent(textOf(recent?.id))),
    // Also waits for the mailbox, because the mark is set on an entry of the recents.
    stampViewed: (_window, project) =>
      answerRecents(() => home.markRecentViewed(requireText(project?.projectId))),

    // This and the handlers below use answer directly, so they do not depend on the mailbox being
    // open.
    homeProjectMessages: (_window, project) =>
      answer(() => home.getProjectMessages(requireText(project?.projectId))),
    homeChatSession: (_window, session) =>
      answer(() => home.getChatSession(requireText(session?.projectId), requireText(session?.chatSessionId))),
    homeProjectFiles: (_window, project) =>
      answer(() => home.getProjectFiles(requireText(project?.projectId))),
    homeDeckSlides: (_window, deck) =>
      answer(() => home.getDeckSlides(textOf(deck?.projectId), textOf(deck?.deckName))),
    homeFetchFileText: (_window, file) => answer(() => home.fetchFileText(textOf(file?.url))),
    // The service takes four arguments by position: project, path, content and what is replaced.
    // The content has to pass requireText, while the others are read with textOf.
    projectFileSave: (_window, file) =>
      answer(() =>
        home.saveProjectFile(
          textOf(file?.projectId),
          textOf(file?.path),
          requireText(file?.content),
          textOf(file?.replaces),
        ),
      ),
    getProjectShareState: (_window, project) =>
      answer(() => home.getProjectShareState(textOf(project?.projectId))),
    // The sharing is checked before the service is called, so a request that fails the check
    // changes nothing.
    updateProjectShareState: (_window, sharing) =>
      answer(() => home.updateProjectShareState(readSharing(sharing))),

    ...agentFileHandlers(services),
  } satisfies Partial<HandlersOf<'nativeAgent'>>
}

/** Checks every field: a missing one would mean to share with nobody or with everybody. */
const readSharing = (sharing: ProjectSharing): ProjectSharing => ({
  projectId: textOf(sharing?.projectId),
  isPrivate: requireBoolean(sharing?.isPrivate),
  readPermissions: stringsIn(requireList(sharing?.readPermissions)),
  writePermissions: stringsIn(requireList(sharing?.writePermissions)),
})
