/**
 * Brings an element from one form to the next. Whatever is alike in both is not touched: selected text, the focus, and
 * what has been written there since stay.
 */
export function changeInPlace(shown: Element, before: Element, after: Element): void {
  for (const { name } of before.attributes) if (!after.hasAttribute(name)) shown.removeAttribute(name);
  for (const { name, value } of after.attributes) {
    if (before.getAttribute(name) !== value) shown.setAttribute(name, value);
  }
  const children = [...shown.childNodes];
  for (const [index, node] of [...after.childNodes].entries()) {
    const [child, old] = [children[index], before.childNodes[index]];
    if (!child || !old) shown.append(node);
    else if (!old.isEqualNode(node)) changeNode(child, old, node);
  }
  for (const child of children.slice(after.childNodes.length)) child.remove();
}

function changeNode(shown: ChildNode, before: ChildNode, after: ChildNode): void {
  if (shown instanceof Text && after instanceof Text) shown.data = after.data;
  else if (
    shown instanceof Element &&
    after instanceof Element &&
    before instanceof Element &&
    isSameKind(shown, after)
  )
    changeInPlace(shown, before, after);
  else shown.replaceWith(after);
}

function isSameKind(one: Element, other: Element): boolean {
  return one.localName === other.localName;
}
