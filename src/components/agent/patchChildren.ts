/** Makes an element hold what `wanted` holds. Nodes that are equal stay, so they keep their layout, pictures and selection. */
export function patchChildren(shown: Element, wanted: ParentNode) {
  const [old, fresh] = [[...shown.childNodes], [...wanted.childNodes]]
  for (const node of old.slice(fresh.length)) node.remove()
  for (const [index, node] of fresh.entries()) {
    const there = old[index]
    if (!there) shown.append(node)
    else if (there.isEqualNode(node)) continue
    else if (there instanceof Element && there.cloneNode().isEqualNode(node.cloneNode()))
      patchChildren(there, node as Element)
    else if (there instanceof Text && node instanceof Text) there.data = node.data
    else there.replaceWith(node)
  }
}
