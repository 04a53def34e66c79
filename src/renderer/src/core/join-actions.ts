// Makes one store of several files, each a function from the store's context to its actions.

import type { Together } from '#shared/join-operations.ts'

type ActionFile = (context: never) => object

type ActionsOf<Files extends readonly ActionFile[]> = Together<ReturnType<Files[number]>>

/**
 * Each file finds the actions of all as `context.actions`, so two files can call each other without importing each
 * other. The record fills while they are set up: read it when an action runs. A file that asks for an action which none
 * offers fails the type check.
 */
export const joinActions = <Context extends object, const Files extends readonly ActionFile[]>(
  context: Context,
  files: Files & NoInfer<readonly ((context: Context & { actions: ActionsOf<Files> }) => object)[]>,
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
