import type { Operation } from '../pdf/contentStream.ts';
import { writeNumber } from '../pdf/values.ts';

interface Settings {
  /** Of eight: whether letters are filled, drawn by lines or neither, and whether they cut off what follows. */
  readonly mode: number;
  /** The name of the font in the content's resources. */
  readonly font?: string | undefined;
  /** The operators that set letter space, word space, width, leading and rise, where they differ from the start. */
  readonly others: Readonly<Record<string, string>>;
}

/** The state in which a content stream writes its text. */
export class TextState {
  #now: Settings;
  readonly #saved: Settings[] = [];

  /** A form goes on with the state of the content that draws it. Its fonts have names of their own. */
  constructor(drawnBy?: TextState) {
    this.#now = drawnBy ? { mode: drawnBy.mode, others: drawnBy.#now.others } : { mode: 0, others: {} };
  }

  get mode(): number {
    return this.#now.mode;
  }

  get font(): string | undefined {
    return this.#now.font;
  }

  /** All but mode and font, as operators. */
  get others(): string {
    return Object.values(this.#now.others).sort().join('');
  }

  apply(operation: Operation): void {
    const { operator } = operation;
    switch (operator) {
      case 'q':
        this.#saved.push(this.#now);
        break;
      case 'Q':
        this.#now = this.#saved.pop() ?? this.#now;
        break;
      case 'Tf':
        this.#now = { ...this.#now, font: String(operation.operands[0]).slice(1) };
        break;
      case 'Tr':
        this.#now = { ...this.#now, mode: operation.numbers[0]! & 7 };
        break;
      case 'Tc':
      case 'Tw':
      case 'Tz':
      case 'TL':
      case 'Ts':
        this.#set(operator, operation.numbers[0]);
        break;
      case 'TD':
        this.#set('TL', -(operation.numbers[1] ?? 0));
        break;
      case '"':
        this.#set('Tw', operation.numbers[0]);
        this.#set('Tc', operation.numbers[1]);
        break;
    }
  }

  #set(operator: string, value = 0): void {
    const others: Record<string, string> = { ...this.#now.others };
    delete others[operator];
    if (value !== (operator === 'Tz' ? 100 : 0)) others[operator] = `${writeNumber(value)} ${operator} `;
    this.#now = { ...this.#now, others };
  }
}
