/** A message key that says what is wrong with the board, and the key of the node that it means. */
export class NodeFault extends Error {
  constructor(
    messageKey: string,
    readonly nodeKey = '',
  ) {
    super(messageKey)
  }
}
