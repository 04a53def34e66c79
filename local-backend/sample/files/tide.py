"""When the harbour is deep enough for the ferry."""

TIDE_HOURS = 12.42


def next_high_tide(last, now):
    while last < now:
        last += TIDE_HOURS
    return last
