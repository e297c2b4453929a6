/** An element with its properties and children. Properties named `on…` are listeners. */
export function element(tag, properties = {}, ...children) {
  const made = document.createElement(tag);
  for (const [name, value] of Object.entries(properties)) {
    if (name.startsWith('on')) made.addEventListener(name.slice(2), value);
    else if (name in made) made[name] = value;
    else made.setAttribute(name, value);
  }
  made.append(...children);
  return made;
}

/** A button that is busy while its action runs, and says what went wrong. */
export function actionButton(label, action, properties = {}) {
  const button = element('button', { type: 'button', textContent: label, ...properties });
  button.addEventListener('click', async () => {
    button.disabled = true;
    button.title = '';
    try {
      await action();
    } catch (error) {
      button.title = error.message;
      announce(error.message);
    } finally {
      button.disabled = false;
    }
  });
  return button;
}

let notice;
/** A short message at the window's lower edge. */
export function announce(text) {
  notice?.remove();
  const shown = element('p', { className: 'notice', role: 'alert', textContent: text });
  notice = shown;
  document.body.append(shown);
  setTimeout(() => shown.remove(), 6000);
}
