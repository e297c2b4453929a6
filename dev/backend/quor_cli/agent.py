"""The stand-in's agent: takes a line of the conversation as a command and carries it out in the user's browser."""

import json
import os
import re
import urllib.error
import urllib.request
import uuid

HELP = """I am a stand-in, and know only these lines:
open ADDRESS
go ADDRESS
back
forward
reload
look
read
click N
type N TEXT
choose N TEXT
submit N
tabs
close N
"look" shows the numbers in brackets, "tabs" those to close."""

# By page: what was typed there, by the number of the field.
typed = {}


class Refused(Exception):
    """The browser says no, and why."""


class Turn:
    """One turn of the agent on a browser session, within which the user sees that it is at work."""

    def __init__(self, session):
        self.session = session
        self.control = str(uuid.uuid4())
        self.token = None
        # What pages have asked or said meanwhile.
        self.heard = []

    def __enter__(self):
        if self.ask("beginControl", controlId=self.control).get("blocked"):
            # The user took over and now asks for more.
            self.ask("acknowledgeIntervention", restoreAnchor=False)
            self.ask("beginControl", controlId=self.control)
        return self

    def __exit__(self, *_):
        self.ask("endControl", controlId=self.control)

    def act(self, action, **params):
        result = self.ask(action, **params)
        if result.get("blocked") == "human-intervention":
            raise Refused("You have taken over, so I stopped.")
        if result.get("blocked"):
            raise Refused("The page wants to know that a person is there. Please show it.")
        for dialog in result.get("dialogs", []):
            # Alerts have nothing to choose.
            agreed = "I agreed." if dialog.get("accepted") else "I gave no answer."
            answer = "" if dialog["type"] == "alert" else f" – {agreed}"
            question = dialog["message"] or "Leave this page?"
            self.heard.append(f"The page said: {question}{answer}")
        if action == "type":
            typed.setdefault(self.page(), {})[int(params["index"])] = params["text"]
        return result

    def page(self):
        return tuple(self.token[part] for part in ("sessionId", "activeTabId", "viewEpoch", "documentRevision"))

    def act_on(self, number, action, **params):
        """An element keeps its number, but the browser's list of them goes with what is done to the page."""
        self.act("observe")
        return self.act(action, index=number, **params)

    def ask(self, action, **params):
        """Each answer brings the state that the next action is decided on."""
        if self.token:
            params["_quorDecisionToken"] = self.token
        body = {"action": action, "id": self.session, "actionId": str(uuid.uuid4()), "params": params}
        request = urllib.request.Request(
            os.environ["ELECTRON_BROWSER_RUNTIME_URL"],
            json.dumps(body).encode(),
            {"Authorization": f"Bearer {os.environ['ELECTRON_BROWSER_RUNTIME_TOKEN']}"},
        )
        try:
            with urllib.request.urlopen(request) as response:
                result = json.load(response).get("result") or {}
        except urllib.error.HTTPError as error:
            raise Refused(json.load(error)["error"]) from error
        self.token = result.get("__quorDecisionToken", self.token)
        return result


def complete(address):
    if re.match(r"[a-z][a-z\d+.-]*:(?!\d)", address, re.IGNORECASE):
        return address
    return ("http://" if re.match(r"([\w-]+\.)*localhost\b|127\.", address) else "https://") + address


def open_address(turn, address):
    turn.act("newTab", url=complete(address))
    return outcome(turn.act("settle"))


def outcome(page):
    if page["url"].startswith("chrome-error:"):
        return "The page could not be opened."
    return f"{page['title'] or 'A page without a title'} is open: {page['url']}"


def go(turn, address):
    return f"The tab shows {turn.act('navigate', url=complete(address))['navigated']}"


def back(turn):
    page = turn.act("back")
    return f"Back at {page['finalUrl']}" if page["back"] else "There is no earlier page."


def forward(turn):
    page = turn.act("forward")
    return f"Forward at {page['finalUrl']}" if page["forward"] else "There is no later page."


def reload(turn):
    return f"Loaded again: {turn.act('reload')['finalUrl']}"


def look(turn):
    text = turn.act("observe", domFormat="compact")["text"]
    # It tells of them too.
    turn.heard.clear()
    return text


def read(turn):
    page = turn.act("pageContent")
    rest = "\n(It goes on.)" if page["stats"]["truncated"] else ""
    return (page["content"] or "The page says nothing.") + rest


def click(turn, number):
    clicked = turn.act_on(number, "click")
    said = [f"Clicked{' ' + clicked['text'] if clicked['text'] else ''}."]
    if clicked.get("download", {}).get("completed"):
        said.append(f"{clicked['download']['fileName']} is in the downloads folder.")
    elif clicked["effect"] in ("navigation", "tab-change"):
        said.append(outcome(turn.act("settle")))
    return "\n".join(said)


def type_text(turn, request):
    number, _, text = request.partition(" ")
    try:
        typed = turn.act_on(number, "type", text=text)
    except Refused:
        turn.act("targetInfo")  # Says so when it was the user who stopped it.
        raise
    readback = typed.get("readback") or {"skipped": True}
    if readback["skipped"]:
        return "Typed, but nobody can read there what has become of it."
    if readback["valueMatches"]:
        return "Typed."
    return f"The field has made something else of it, with {readback['actualTextLength']} characters."


def choose(turn, request):
    number, _, text = request.partition(" ")
    return f"Chosen: {turn.act_on(number, 'select', text=text)['text']}"


def submit(turn, number):
    """What was typed is typed once more, since the browser vouches only for what it has seen written."""
    turn.act("observe")
    fields = [{"index": index, "text": text} for index, text in typed.get(turn.page(), {}).items()]
    if not fields:
        turn.act("click", index=number)
        return "I have typed nothing there, so I only pressed it."
    result = turn.act("formSubmit", fields=fields, submit={"index": number})
    if result["status"] != "completed":
        return f"Not sent: {result['error']}"
    return f"Sent. The tab shows: {turn.act('settle')['title'] or 'a page without a title'}"


def list_tabs(turn):
    tabs = turn.act("listTabs")["tabs"]
    return "\n".join(f"{tab['tabId']}  {tab['title']}  {tab['url']}" for tab in tabs) or "No tab is open."


def close_tab(turn, number):
    closed = turn.act("closeTab", tabId=number)["closed"]
    return "The tab is closed." if closed else "The last tab stays open."


COMMANDS = {"back": back, "forward": forward, "reload": reload, "look": look, "read": read, "tabs": list_tabs}
COMMANDS_WITH_ARGUMENT = {
    "open": open_address,
    "go": go,
    "click": click,
    "type": type_text,
    "choose": choose,
    "submit": submit,
    "close": close_tab,
}


def answer(text, session):
    """What the agent says to a line, or None for one that is no command."""
    name, _, rest = text.strip().partition(" ")
    if name == "help":
        return HELP
    arguments = [rest.strip()] if rest else []
    command = (COMMANDS_WITH_ARGUMENT if rest else COMMANDS).get(name)
    if not command:
        return None
    try:
        with Turn(session) as turn:
            return "\n".join([command(turn, *arguments), *turn.heard])
    except Refused as refusal:
        return str(refusal)
