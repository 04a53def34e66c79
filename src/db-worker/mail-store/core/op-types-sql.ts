import { listOpTypes, movesMail, type OpKind } from '#shared/types/op-kinds.ts'

const listFor = (condition: (kind: OpKind) => boolean): string =>
  listOpTypes(condition)
    .map(opType => `'${opType}'`)
    .join(', ')

const isThrownAway = ({ target }: OpKind): boolean => target === 'trash' || target === 'spam'

/** Kinds of waiting changes that are treated alike, each as a list for SQL. */
export const OP_TYPES = {
  all: listFor(() => true),
  /** The read mark and the star. */
  marks: listFor(({ sets }) => sets === 'read' || sets === 'star'),
  ofText: listFor(({ isOfText }) => isOfText === true),
  /** The payload holds a whole message. */
  withMessage: listFor(({ isOfText, isFinal }) => isOfText === true && !isFinal),
  ofThreads: listFor(({ ofMessage }) => ofMessage !== undefined),
  /** Mail leaves its folder. */
  leaving: listFor(movesMail),
  /** Into a folder that the payload names. */
  moves: listFor(({ target }) => target === 'chosen'),
  archives: listFor(({ target }) => target === 'archive'),
  /** Into the trash or to spam. */
  thrownAway: listFor(isThrownAway),
  filedOrThrownAway: listFor(kind => kind.target === 'chosen' || isThrownAway(kind)),
  /** Held back at first, so that the user can still take them back. */
  held: listFor(({ canUndo, target }) => canUndo === true || target === 'chosen'),
  /** Nothing is left to show. */
  final: listFor(({ isFinal }) => isFinal === true),
}
