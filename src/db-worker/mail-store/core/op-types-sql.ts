import { listOpTypes, movesMail, type OpKind } from '#shared/types/op-kinds.ts'

const listFor = (condition: (kind: OpKind) => boolean): string =>
  listOpTypes(condition)
    .map(opType => `'${opType}'`)
    .join(', ')

const isThrownAway = ({ target }: OpKind): boolean => target === 'trash' || target === 'spam'

/** Kinds of waiting changes that are treated alike, each as a list for SQL. */
export const OP_TYPES = {
  all: listFor(() => true),
  /** Changes of the read mark and the star. */
  marks: listFor(({ sets }) => sets === 'read' || sets === 'star'),
  ofText: listFor(({ isOfText }) => isOfText === true),
  /** Changes whose payload contains a whole message. */
  withMessage: listFor(({ isOfText, isFinal }) => isOfText === true && !isFinal),
  ofThreads: listFor(({ ofMessage }) => ofMessage !== undefined),
  /** Changes that take mail out of its folder. */
  leaving: listFor(movesMail),
  /** Changes that move mail into a folder that the payload names. */
  moves: listFor(({ target }) => target === 'chosen'),
  archives: listFor(({ target }) => target === 'archive'),
  /** Changes that move mail into the trash or to spam. */
  thrownAway: listFor(isThrownAway),
  filedOrThrownAway: listFor(kind => kind.target === 'chosen' || isThrownAway(kind)),
  /** Changes that are held back at first, so that the user can still undo them. */
  held: listFor(({ canUndo, target }) => canUndo === true || target === 'chosen'),
  /** Changes after which nothing is left to show. */
  final: listFor(({ isFinal }) => isFinal === true),
}
