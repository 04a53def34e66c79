import type { ActionFile } from '#renderer/core/join-actions.ts'

type ContextOf<File extends ActionFile> =
  Parameters<File>[0] extends Readonly<{ actions: infer Actions }>
    ? Readonly<{ context: Omit<Parameters<File>[0], 'actions'>; actions: Partial<Actions> }>
    : never

/** Sets up one file of a store. It can call only the given actions of the files that it builds on. */
export const setUpActionFile = <File extends ActionFile>(
  createActions: File,
  context: ContextOf<File>['context'],
  actions: ContextOf<File>['actions'],
): ReturnType<File> => createActions({ ...context, actions } as never) as ReturnType<File>
