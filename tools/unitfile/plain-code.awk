# Functions that compile-code gives to check-formats, check-returns and check-values. They take the lines of a file in turn.

function WithoutComments(line,    kept, at) {
    while (line != "") {
        if (inComment) {
            at = index(line, "*/")
            if (!at)
                return kept
            line = substr(line, at + 2)
            inComment = 0
        }
        if (!match(line, /"([^"\\]|\\.)*"|'([^'\\]|\\.)*'|\/\/.*|\/\*/))
            return kept line
        at = substr(line, RSTART, 2)
        kept = kept substr(line, 1, RSTART - 1)
        if (at == "//")
            return kept
        if (at == "/*")
            inComment = 1
        else
            kept = kept substr(line, RSTART, RLENGTH)
        line = substr(line, RSTART + RLENGTH)
    }
    return kept
}

# Returns the line without comments, and with empty texts.
function WithoutTexts(line) {
    line = WithoutComments(line)
    gsub(/"([^"\\]|\\.)*"|'([^'\\]|\\.)*'/, "\"\"", line)
    return line
}
