// Makes one store of several files, each a function from the store's context to its actions.

import type { Together } from '#shared/join-operations.ts'

export type ActionFile = (context: never) => object

type ActionsOf<Files extends readonly ActionFile[]> = Together<ReturnType<Files[number]>>

/** The context of a file that builds on others: it has their actions too. */
export type BuiltOn<Context, Files extends ActionFile> = Context &
  Readonly<{ actions: Together<ReturnType<Files>> }>

/** What each file of a list may ask for: the context, and the actions of the files before it. */
type InOrder<
  Context,
  Files extends readonly ActionFile[],
  Before = unknown,
  Ordered extends readonly unknown[] = readonly [],
> = Files extends readonly [infer First extends ActionFile, ...infer Rest extends readonly ActionFile[]]
  ? InOrder<
      Context,
      Rest,
      Before & ReturnType<First>,
      readonly [...Ordered, (context: Context & Readonly<{ actions: Before }>) => object]
    >
  : Ordered

/**
 * Joins the actions of all files. Each file finds those of the files before it as `context.actions`, so the list reads
 * from the state upwards. A file that asks for an action of a later one, or of none, fails the type check.
 */
export const joinActions = <Context extends object, const Files extends readonly ActionFile[]>(
  context: Context,
  files: Files & NoInfer<InOrder<Context, Files>>,
): ActionsOf<Files> => {
  const actions = {} as ActionsOf<Files> & object
  const linked = { ...context, actions }
  for (const createActions of files as readonly ((context: typeof linked) => object)[]) {
    for (const [name, action] of Object.entries(createActions(linked))) {
      if (name in actions) throw new Error(`Two files offer the action ${name}`)
      Reflect.set(actions, name, action)
    }
  }
  return actions
}
