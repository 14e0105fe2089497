interface RegisterMarks {
  registerMarkEnabled: boolean;
  registerMark: number;
  registerMark2: number;
  registerMarkMargin: number;
  whiteUnderEnabled: boolean;
}

/** Of the two diameters the larger one goes first; marks that are off have no size. */
export function marksToSave(marks: RegisterMarks): Omit<RegisterMarks, 'registerMarkEnabled'> {
  const { registerMarkEnabled: on, registerMark, registerMark2, registerMarkMargin, whiteUnderEnabled } = marks;
  return {
    registerMark: on ? Math.max(registerMark, registerMark2) : 0,
    registerMark2: on ? Math.min(registerMark, registerMark2) : 0,
    registerMarkMargin: on ? registerMarkMargin : 0,
    whiteUnderEnabled: on && whiteUnderEnabled,
  };
}
