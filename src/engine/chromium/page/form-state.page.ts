/** What a saved copy of a page loses: what was typed and chosen, and what was drawn. */
export interface FormState {
  fields: { value: string; checked: boolean }[];
  drawings: (string | null)[];
}

/** Reads it in the page itself. A copy leaves out what is marked as hidden, so this does too. */
export function readFormState(): FormState {
  const all = <E extends Element>(selector: string) =>
    [...document.querySelectorAll<E>(selector)].filter((element) => !element.closest('[hidden]'));
  const picture = (canvas: HTMLCanvasElement) => {
    try {
      return canvas.toDataURL();
    } catch {
      // It holds an image of another site.
      return null;
    }
  };
  return {
    fields: all<HTMLInputElement>('input:not([type=hidden]), textarea, select').map(({ value, checked }) => ({
      value,
      checked,
    })),
    drawings: all<HTMLCanvasElement>('canvas').map(picture),
  };
}

/** Puts it back into the copy, once that is complete. */
export async function restoreFormState({ fields, drawings }: FormState): Promise<void> {
  if (document.readyState !== 'complete') {
    await new Promise((resolve) => addEventListener('load', resolve, { once: true }));
  }
  const copies = document.querySelectorAll<HTMLInputElement>('input:not([type=hidden]), textarea, select');
  const canvases = document.querySelectorAll('canvas');
  if (copies.length === fields.length) {
    copies.forEach((copy, index) => {
      const { value, checked } = fields[index]!;
      if (copy.type === 'file') return;
      copy.value = value;
      copy.checked = checked;
    });
  }
  if (canvases.length !== drawings.length) return;
  await Promise.all(
    [...canvases].map(async (canvas, index) => {
      const source = drawings[index];
      if (!source) return;
      const image = new Image();
      for (const { name, value } of canvas.attributes) image.setAttribute(name, value);
      image.src = source;
      await image.decode().catch(() => {
        // An empty drawing is no picture, and shows as nothing.
      });
      canvas.replaceWith(image);
    }),
  );
}
