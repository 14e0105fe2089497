import type { Matrix } from './mupdf.ts';
import type { PdfWriter } from './PdfWriter.ts';
import { type PdfDictionary, type Reference, writeNumbers } from './values.ts';

type ResourceKind = 'ColorSpace' | 'ExtGState' | 'Font' | 'Pattern' | 'Properties' | 'Shading' | 'XObject';

/** A piece of a page's content with the resources it names. */
export interface Drawing {
  content: string;
  resources: { [Kind in ResourceKind]?: PdfDictionary };
}

export const NOTHING: Drawing = { content: '', resources: {} };

/** One upon the other, the first at the bottom. */
export function stack(drawings: readonly Drawing[]): Drawing {
  const resources: Drawing['resources'] = {};
  for (const drawing of drawings) {
    for (const [kind, named] of Object.entries(drawing.resources)) {
      resources[kind as ResourceKind] = { ...resources[kind as ResourceKind], ...named };
    }
  }
  return { content: drawings.map(({ content }) => content).join(''), resources };
}

export function inMatrix(matrix: Matrix, { content, resources }: Drawing): Drawing {
  return { content: `q ${writeNumbers(...matrix)} cm\n${content}Q\n`, resources };
}

export function onLayer(layer: Reference, { content, resources }: Drawing): Drawing {
  const name = `Layer${layer.number}`;
  return {
    content: `/OC /${name} BDC\n${content}EMC\n`,
    resources: { ...resources, Properties: { ...resources.Properties, [name]: layer } },
  };
}

/** The drawing as one object, which keeps it apart from the rest of the page. */
export function asForm(
  writer: PdfWriter,
  name: string,
  box: readonly number[],
  { content, resources }: Drawing,
): Drawing {
  const form = writer.addStream({ Type: '/XObject', Subtype: '/Form', BBox: [...box], Resources: resources }, content);
  return { content: `/${name} Do\n`, resources: { XObject: { [name]: form } } };
}
