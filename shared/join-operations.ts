// Joins the operations of a large service, which lie in files by subject, into one object. Each file exports
// one function that makes its operations from a context that all of them share.

type OperationFile = (context: never) => object

export type Together<Parts> = (Parts extends object ? (part: Parts) => void : never) extends (
  whole: infer Whole,
) => void
  ? Whole
  : never

type OperationsOf<Files extends Readonly<Record<string, OperationFile>>> = Together<
  ReturnType<Files[keyof Files]>
>

/** The context that satisfies all of the files. */
type ContextOf<Files extends Readonly<Record<string, OperationFile>>> = Files[keyof Files] extends (
  context: infer Context,
) => object
  ? Context
  : never

type NamedTwice<Files extends Readonly<Record<string, OperationFile>>> = {
  [Name in keyof Files]: keyof ReturnType<Files[Name]> & keyof OperationsOf<Omit<Files, Name>>
}[keyof Files]

/**
 * Returns a function that makes the service from its context. Two operations of one name fail the type
 * check, and so does a context that lacks what one of the files needs.
 */
export const joinOperations =
  <Files extends Readonly<Record<string, OperationFile>>>(
    files: Files &
      ([NamedTwice<Files>] extends [never] ? unknown : Readonly<{ namedTwice: NamedTwice<Files> }>),
  ) =>
  (context: ContextOf<Files>): OperationsOf<Files> =>
    Object.assign({}, ...Object.values(files).map(file => file(context as never)))
