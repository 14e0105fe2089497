/** An element that stands in the page as long as the caller works: a part of its own window, or of the page's frame. */
export function element<E extends HTMLElement = HTMLElement>(id: string): E {
  return document.getElementById(id) as E;
}

/** An element of a page that another screen may have replaced. */
export function elementIfThere<E extends HTMLElement = HTMLElement>(id: string): E | null {
  return document.getElementById(id) as E | null;
}
