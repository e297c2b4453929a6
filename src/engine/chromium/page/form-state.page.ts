/** What a saved copy of a page loses: what was typed and chosen, and what was drawn. */
export interface FormState {
  fields: { value: string; checked: boolean; look: Record<string, string> }[];
  drawings: (string | null)[];
}

/** In the order of the document, with what lies in open shadow trees. */
export function findInPage() {
  const found = { fields: [] as HTMLInputElement[], canvases: [] as HTMLCanvasElement[] };
  const look = (within: Document | ShadowRoot) => {
    // A form's `matches` can be its field of that name.
    const fields = new Set(within.querySelectorAll('input:not([type=hidden]), textarea, select'));
    for (const element of within.querySelectorAll('*')) {
      const isField = fields.has(element);
      const isHeld = isField || element.localName === 'canvas' || element.shadowRoot;
      // A copy leaves out what is marked as hidden.
      if (!isHeld || element.closest('[hidden]')) continue;
      if (element.shadowRoot) look(element.shadowRoot);
      else if (isField) found.fields.push(element as HTMLInputElement);
      else found.canvases.push(element as HTMLCanvasElement);
    }
  };
  look(document);
  return found;
}

/** Reads it in the page itself. */
export function readFormState(find: typeof findInPage): FormState {
  const picture = (canvas: HTMLCanvasElement) => {
    try {
      return canvas.toDataURL();
    } catch {
      // It holds an image of another site.
      return null;
    }
  };
  const { fields, canvases } = find();
  return {
    fields: fields.map((field) => {
      const { color, backgroundColor } = getComputedStyle(field);
      return { value: field.value, checked: field.checked, look: { color, backgroundColor } };
    }),
    drawings: canvases.map(picture),
  };
}

/** Puts it back into the copy, once that is complete. */
export async function restoreFormState({ fields, drawings }: FormState, find: typeof findInPage): Promise<void> {
  if (document.readyState !== 'complete') {
    await new Promise((resolve) => addEventListener('load', resolve, { once: true }));
  }
  const copy = find();
  if (copy.fields.length === fields.length) {
    copy.fields.forEach((field, index) => {
      const { value, checked, look } = fields[index]!;
      // All fields of a copy are greyed out.
      Object.assign(field.style, look);
      if (field.type === 'file') return;
      field.value = value;
      field.checked = checked;
    });
  }
  if (copy.canvases.length !== drawings.length) return;
  await Promise.all(
    copy.canvases.map(async (canvas, index) => {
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
