// Finds the folders to which the mail of a to-do can move: a suggested one for its row, and all folders of its account for
// the preview.

import { computed, getCurrentScope, onScopeDispose, shallowReactive, shallowRef, toRefs, watch } from 'vue'
import { resolveEmailAccount } from '#renderer/mail/resolve-email-account.ts'
import { listMoveTargets } from '#renderer/mail/shown-folders.ts'
import { useAccountsStore } from '#renderer/mail/store/accounts.ts'
import { flattenAccountFolders } from '#shared/mail/folder-tree.ts'
import { listOf } from '#shared/outside-values.ts'
import type { Account, Folder } from '#shared/types/account.ts'
import type { AgentTodo } from '#shared/types/agent-todo.ts'
import { referencePlatform } from '../prompt-context.ts'
import { todoMessageId } from './feed/todo-facts.ts'
import type { AgentHomeFeed } from './feed/todo-feed.ts'
import { matchSuggestedFolder } from './suggested-folder.ts'

export type TodoMoveAccount = Readonly<{
  accountId: string
  /** In the structure of the provider. */
  folders: readonly Folder[]
  /** Prepared for a picker. */
  pickerFolders: readonly Folder[]
}>

/** The folder to which a single press in the row moves the mail. */
export type RowMoveTarget = Readonly<{ account: TodoMoveAccount; folder: Folder }>

type FoundTarget = Readonly<{ target: RowMoveTarget | null; mailboxesKey: string }>

type PreviewMove = {
  previewMoveFoldersState: 'loading' | 'ready' | 'unavailable'
  previewMoveAccount: TodoMoveAccount | null
}

/** Returns null if no account or more than one matches. `surface` names the caller in usage events. */
export const resolveTodoAccount = async (todo: AgentTodo, surface: string): Promise<Account | null> => {
  const { accountEmail, platform } = todo.meta
  if (!accountEmail) return null
  const mailboxes = useAccountsStore()
  await mailboxes.ensureLoaded()
  const { accounts } = mailboxes
  const messageId = todoMessageId(todo)
  const answer = await resolveEmailAccount({ accounts, surface, email: accountEmail, platform, messageId })
  return answer.status === 'resolved' ? answer.account : null
}

const resolveTodoMoveAccount = async (todo: AgentTodo): Promise<TodoMoveAccount | null> => {
  const account = await resolveTodoAccount(todo, 'todo-move')
  const folders = [...listOf(account?.folders?.primary), ...listOf(account?.folders?.more)]
  return account && folders.length > 0
    ? { accountId: account.id, folders, pickerFolders: listMoveTargets(account) }
    : null
}

/** Changes when an account or a folder is added, removed or renamed. */
const describeMailboxes = (accounts: readonly Account[]): string =>
  JSON.stringify(
    accounts.map(({ id, email, folders }) => [
      id,
      email,
      flattenAccountFolders(folders).map(folder => [folder.id, folder.name, folder.parentId]),
    ]),
  )

/** Follows the visible rows and the preview until the calling component closes. */
export const useMoveTargets = (
  feed: Pick<AgentHomeFeed, 'navigableTodos' | 'previewTodo' | 'todoRowQuickActions'>,
) => {
  const mailboxes = useAccountsStore()
  onScopeDispose(mailboxes.attach())
  const mailboxesKey = computed(() => describeMailboxes(mailboxes.accounts))

  const suggestedFolderOf = (todo: AgentTodo): string | undefined =>
    feed.todoRowQuickActions(todo).find(({ kind }) => kind === 'move')?.suggestedFolder

  /** Targets by `rowMoveKey`. After a change of the accounts, an old target stays until the new one is found. */
  const rowTargets = shallowRef<ReadonlyMap<string, FoundTarget>>(new Map())
  const resolving = new Set<string>()

  const scope = getCurrentScope()
  const ensureRowMoveTarget = async (todo: AgentTodo, suggestedFolder: string): Promise<void> => {
    const key = rowMoveKey(todo, suggestedFolder)
    if (resolving.has(key) || rowTargets.value.get(key)?.mailboxesKey === mailboxesKey.value) return
    resolving.add(key)
    const startedWith = mailboxesKey.value
    const account = await resolveTodoMoveAccount(todo)
    resolving.delete(key)
    if (!scope?.active) return
    if (startedWith !== mailboxesKey.value) return ensureRowMoveTarget(todo, suggestedFolder)
    const targets = new Map(rowTargets.value)
    if (account) {
      const folder = matchSuggestedFolder(suggestedFolder, account.pickerFolders)
      targets.set(key, { target: folder && { account, folder }, mailboxesKey: startedWith })
    } else if (!targets.delete(key)) return
    rowTargets.value = targets
  }
  watch(
    [() => feed.navigableTodos, mailboxesKey],
    ([todos]) => {
      for (const todo of todos) {
        const suggestedFolder = suggestedFolderOf(todo)
        if (suggestedFolder) void ensureRowMoveTarget(todo, suggestedFolder)
      }
    },
    { immediate: true },
  )

  const preview = shallowReactive<PreviewMove>({
    previewMoveFoldersState: 'unavailable',
    previewMoveAccount: null,
  })
  let lastLoad = 0
  let shownMailbox = ''

  const loadPreviewMoveFolders = async (todo: AgentTodo | null): Promise<void> => {
    const load = ++lastLoad
    const mailbox = todo ? mailboxOf(todo) : ''
    // The next to-do often belongs to the same account, whose folders then stay visible.
    const isKept = mailbox === shownMailbox && preview.previewMoveFoldersState === 'ready'
    shownMailbox = mailbox
    if (todo && mailbox && !isKept)
      Object.assign(preview, { previewMoveFoldersState: 'loading', previewMoveAccount: null })
    const account = todo && mailbox ? await resolveTodoMoveAccount(todo) : null
    if (load !== lastLoad) return
    Object.assign(preview, {
      previewMoveFoldersState: account ? 'ready' : 'unavailable',
      previewMoveAccount: account,
    })
  }
  watch([() => feed.previewTodo, mailboxesKey], ([todo]) => void loadPreviewMoveFolders(todo), {
    immediate: true,
  })

  return {
    ...toRefs(preview),
    /** Returns null if a single press could not move the mail. */
    rowMoveTarget(todo: AgentTodo): RowMoveTarget | null {
      const suggestedFolder = suggestedFolderOf(todo)
      const found = suggestedFolder && rowTargets.value.get(rowMoveKey(todo, suggestedFolder))
      return found ? found.target : null
    },
  }
}

/** Empty when the to-do names no account. */
const mailboxOf = (todo: AgentTodo): string => {
  const { accountEmail, platform } = todo.meta
  return accountEmail ? `${referencePlatform(platform, todoMessageId(todo) ?? '')} ${accountEmail}` : ''
}

const rowMoveKey = (todo: AgentTodo, suggestedFolder: string): string =>
  [todo.id, mailboxOf(todo), suggestedFolder].join('\n')
