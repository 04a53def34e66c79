/**
 * Tells dragged files from dragged text or links by the type list, which is readable even before
 * the drop; without a `dataTransfer` the answer is false.
 */
export const carriesFiles = ({ dataTransfer }: DragEvent): boolean =>
  dataTransfer?.types.includes('Files') ?? false
